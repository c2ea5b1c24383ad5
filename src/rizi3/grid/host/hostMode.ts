import { getContainer } from '../../shell/container.ts'
import { Platform } from '../../shell/platform.ts'

/** Whether the native app draws the grid's panels. `?simulateApp=1` lets a browser page behave the same. */
export function isNativeHostMode(): boolean {
  return Platform.isApp() || new URLSearchParams(globalThis.location?.search).get('simulateApp') === '1'
}

/** Whether nobody carries requests to a server, so that the standalone backend answers for it. */
export function isGridMockMode(): boolean {
  return !Platform.isApp() && !getContainer()?.request
}
