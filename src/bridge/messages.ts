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

export interface NativeRequest extends NativeCallbacks {
  cmdId: number | string
  /** The callbacks may stand in here as well as beside it. */
  params?: Record<string, unknown> & NativeCallbacks
}

export interface NativeResponse {
  id: string
  cmdId: number | string
  res?: NativeResult
}

/** Functions that a page sets on its bridge object. */
export interface BridgeHooks {
  /** Takes every request that the bridge does not keep for itself; those that came before it was set follow at once. */
  handleNativeMessage?(message: NativeMessage): void
  onPageShow?(): void
  onPageHide?(): void
}

export type ServiceCommand = (options?: Record<string, unknown> & NativeCallbacks) => void

/** The global object `vesk` as every page with a bridge has it from its first script on. */
export interface PageBridge extends BridgeHooks {
  sendMessage(request: NativeRequest): void
  sendResponse(response: NativeResponse): void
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
}

interface MessageHandler {
  postMessage(text: string): void
}

declare global {
  interface Window {
    vesk: PageBridge
    /** Where the native app takes messages on Android. */
    android?: { onMessage?(text: string): void }
    /** Where it takes them on iOS. */
    webkit?: { messageHandlers?: { onMessage?: MessageHandler; jsMessage?: MessageHandler } }
  }
}
