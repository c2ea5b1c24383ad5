import type { GridPanels } from '../runtimeHooks.ts'

/** The panels that the page draws itself, outside the native app. */
export const webPanels: GridPanels = {
  valueInputKinds: [],
}
