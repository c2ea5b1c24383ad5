/** What the native app puts into the page to be called. Each callback takes one argument and answers nothing. */
export interface OrvikCallbacks {
  onSelectedHTML(html: string): void
  onSelectedText(text: string): void
  onClickClientY(y: number): void
  onOpenBrowser(address: string | undefined): void
  onHandleRichText(clickInfo: string): void
  onProcessHtmlToText(text: string): void
  onPrintLog(text: string): void
  onCheckVideoError(address: string | null): void
}

declare global {
  interface Window {
    Orvik?: Partial<OrvikCallbacks>
  }
}

/** Calls the native app; outside of it nobody answers. */
export function callApp<Name extends keyof OrvikCallbacks>(
  name: Name,
  ...[argument]: Parameters<OrvikCallbacks[Name]>
) {
  const callback = window.Orvik?.[name] as ((argument: unknown) => void) | undefined
  // Called on its object: objects that the app injects refuse to be called without it.
  if (typeof callback === 'function') callback.call(window.Orvik, argument)
}
