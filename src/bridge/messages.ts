/** What crosses between a page and the native app, as JSON text. */
export interface NativeMessage {
  id: string
  /** 0 asks, 1 answers. Some apps write it as text. */
  type: 0 | 1 | '0' | '1'
  cmdId: number | string
  params?: Record<string, unknown>
  res?: NativeResult
}

/** What a response carries. `code` 0 means success. */
export interface NativeResult {
  code?: number | string
  message?: string
  data?: unknown
  [field: string]: unknown
}

/** Called when the native app answers. They stay on the page and never cross. */
export interface NativeCallbacks {
  success?(result: NativeResult): void
  fail?(result: NativeResult): void
  complete?(result: NativeResult): void
}

export interface NativeRequest {
  cmdId: number | string
  params?: Record<string, unknown> & NativeCallbacks
}

type ServiceCommand = (options?: Record<string, unknown> & NativeCallbacks) => void

/** The global object `vesk` as every page with a bridge has it from its first script on. */
export interface PageBridge {
  sendMessage(request: NativeRequest): void
  sendResponse(response: { id: string; cmdId: number | string; res?: NativeResult }): void
  /** Takes what the native app delivers, as text or as a parsed record. */
  onMessage(message: string | NativeMessage): void

  getSystemInfo: ServiceCommand
  getUserInfo: ServiceCommand
  getSettings: ServiceCommand
  formatDate: ServiceCommand
  getUserToken: ServiceCommand
  request: ServiceCommand
  showLoading: ServiceCommand
  hideLoading: ServiceCommand
  showToast: ServiceCommand
  setNavigationBarTitle: ServiceCommand
  showPrompt: ServiceCommand
  navigateTo: ServiceCommand
  navigateBack: ServiceCommand
  openNativePage: ServiceCommand

  /** Hooks that a page sets. Requests that arrive before `handleNativeMessage` is set wait for it. */
  handleNativeMessage?(message: NativeMessage): void
  onPageShow?(): void
  onPageHide?(): void
}

declare global {
  interface Window {
    vesk: PageBridge
  }
}
