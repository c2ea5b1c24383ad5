import { Platform } from '../platform.ts'
import type { HostProps } from './hostProps.ts'

/** How the host shows the memo: on a full web page, in a window over it, or in the native app. */
export function viewScene(props: HostProps | null): string {
  return props?.scene || (props?.isPC ? 'web' : 'ios')
}

const HOVER_SCENES: readonly string[] = ['web', 'modal', 'pad-keyboard']

/** Whether there is a pointer and room for tools beside the text: block handles, hover toolbars, the bubble toolbar. */
export function hasHoverTools(props: HostProps | null): boolean {
  return HOVER_SCENES.includes(viewScene(props))
}

export function isTablet(): boolean {
  return Platform.isIOS() && !/iPhone|iPod/.test(navigator.userAgent)
}

/** Whether the page is a phone's: too narrow for columns side by side. */
export function stacksColumns(props: HostProps | null): boolean {
  return props !== null && !hasHoverTools(props) && !isTablet()
}
