import type { HostProps } from './hostProps.ts'

/** How the host shows the memo: on a full web page, in a window over it, or in the native app. */
export function viewScene(props: HostProps | null): string {
  return props?.scene || (props?.isPC ? 'web' : 'ios')
}
