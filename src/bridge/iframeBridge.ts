export interface IframeOptions {
  /** Which origin may hear this page and speak to it; "*" for any parent. */
  targetOrigin: string
  /** Whether the page's height is reported whenever its content changes. */
  autoResize: boolean
  resizeConfig: {
    minHeight?: number
    maxHeight?: number
    padding?: number
    debounceDelay?: number
    threshold?: number
  }
}

type ParentHandler = (data: unknown) => void

const MEASURING_TIME = 50

/** Serves an editor in an iframe of a web page: tells the parent window its height and takes messages from it. */
export class IframeBridge {
  private options: IframeOptions = {
    targetOrigin: '*',
    autoResize: true,
    resizeConfig: { minHeight: 100, maxHeight: 10000, padding: 10, debounceDelay: 150, threshold: 5 },
  }
  private readonly messageHandlers: ParentHandler[] = []
  private lastHeight = 0
  private isResizing = false
  private watchesContent = false
  private timer?: ReturnType<typeof setTimeout>
  private readonly observer = new MutationObserver(changes => {
    if (changes.some(change => change.addedNodes.length || change.removedNodes.length))
      this.debouncedAutoResize()
  })

  constructor(options: Partial<IframeOptions> = {}) {
    this.setOptions(options)
    window.addEventListener('message', this.handleMessage)
    if (this.options.autoResize) this.setupAutoResize()
  }

  private setupAutoResize() {
    this.timer = setTimeout(this.debouncedAutoResize, 300)
    this.watchesContent = true
    this.watchContent()
    window.addEventListener('resize', this.debouncedAutoResize)
  }

  private watchContent() {
    if (this.watchesContent) this.observer.observe(document.body, { childList: true, subtree: true })
  }

  private debouncedAutoResize = () => {
    if (this.isResizing) return
    clearTimeout(this.timer)
    this.timer = setTimeout(this.autoResize, this.options.resizeConfig.debounceDelay || 300)
  }

  /** Measures the page and tells the parent window when its height has moved. */
  autoResize = (): void => {
    if (this.isResizing) return
    this.isResizing = true
    // The page may change its own layout for the measurement; that must not start the next one.
    this.observer.disconnect()
    clearTimeout(this.timer)
    this.timer = setTimeout(() => {
      try {
        this.reportHeight()
      } catch (error) {
        console.warn('[IframeBridge] The height could not be measured', error)
      }
      this.isResizing = false
      this.watchContent()
    }, MEASURING_TIME)
  }

  private reportHeight() {
    const { minHeight = 0, maxHeight = 10000, padding = 0, threshold } = this.options.resizeConfig
    const hasMoved = (height: number) => Math.abs(height - this.lastHeight) >= (threshold || 20)
    const measured = Math.max(document.body.scrollHeight, document.documentElement.scrollHeight)
    const height = Math.min(Math.max(measured + padding, minHeight), maxHeight)
    if (!hasMoved(measured) || !hasMoved(height)) return
    this.lastHeight = height
    this.postMessageToParent({ type: 'resize', height })
  }

  postMessageToParent = (data: unknown): void => {
    try {
      const message = { type: 'iframe-message', data, source: 'orvik-bridge' }
      window.parent.postMessage(message, this.options.targetOrigin)
    } catch (error) {
      console.warn('[IframeBridge] The parent window did not take a message', error)
    }
  }

  private handleMessage = ({ data, source, origin }: MessageEvent) => {
    const { targetOrigin } = this.options
    if (data?.source !== 'orvik-bridge-parent' || source !== window.parent) return
    if (targetOrigin !== '*' && targetOrigin !== origin) return
    for (const handler of [...this.messageHandlers]) {
      try {
        handler(data.data)
      } catch (error) {
        console.warn('[IframeBridge] A handler of parent messages failed', error)
      }
    }
  }

  onParentMessage = (handler: ParentHandler): void => {
    this.messageHandlers.push(handler)
  }

  offParentMessage(handler: ParentHandler): void {
    const place = this.messageHandlers.indexOf(handler)
    if (place >= 0) this.messageHandlers.splice(place, 1)
  }

  /** Replaces the given options. It neither starts nor stops the automatic report. */
  setOptions = (options: Partial<IframeOptions>): void => {
    this.options = { ...this.options, ...options }
  }

  getOptions(): IframeOptions {
    return { ...this.options }
  }

  destroy(): void {
    window.removeEventListener('message', this.handleMessage)
    window.removeEventListener('resize', this.debouncedAutoResize)
    this.observer.disconnect()
    this.watchesContent = false
    clearTimeout(this.timer)
    this.messageHandlers.length = 0
    this.isResizing = false
    this.lastHeight = 0
  }
}
