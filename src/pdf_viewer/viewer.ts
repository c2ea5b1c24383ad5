import type { PDFDocumentProxy, PDFPageProxy, RenderTask } from 'pdfjs-dist/legacy/build/pdf.mjs'
import { withoutTokens } from '../common/maskedText.ts'
import { type OpeningPdf, openPdf } from './openPdf.ts'
import { calculatePixelRatio, quantizeZoom } from './pixelBudget.ts'

/** How many screens of pages are drawn ahead, above and below the visible area. */
const PRE_RENDER_SCREENS = 1
/** How long the other pages wait for the one being read, whose data may never come. */
const LONGEST_HEAD_START = 1000
const ZOOM_SETTLE_DELAY = 250
const RESIZE_SETTLE_DELAY = 300

interface PdfPageState {
  wrapper: HTMLElement
  canvas: HTMLCanvasElement | null
  page: PDFPageProxy | null
  task: RenderTask | null
  status: 'idle' | 'rendering' | 'rendered'
  /** The quality tier of the shown canvas. */
  renderedZoom: number
  pendingTask: RenderTask | null
  pendingCanvas: HTMLCanvasElement | null
  /** The tier of the re-render in progress, 0 when there is none. */
  pendingTier: number
}

export interface PdfTexts {
  loading: string
  failed: string
}

interface ViewerElements {
  loading: HTMLElement
  error: HTMLElement
  container: HTMLElement
}

/**
 * Shows one PDF document in a scroll container. Its memory stays bounded whatever the document's size: only pages
 * within one screen of the visible area hold canvases, each within a pixel budget.
 */
export class PdfViewer {
  private readonly elements: ViewerElements
  private texts: PdfTexts = { loading: 'Loading...', failed: 'Failed to load' }
  /** Counts the calls of `load`: one that a later call has overtaken ends silently. */
  private loads = 0
  private opening: OpeningPdf | null = null
  private document: PDFDocumentProxy | null = null
  private pages: PdfPageState[] = []
  private observer: IntersectionObserver | null = null
  private resizeTimer = 0
  /** Where in the document the reader was before the window changed its size, as a fraction of its length. */
  private placeToKeep = 0
  private zoomTimer = 0

  constructor(elements: ViewerElements) {
    this.elements = elements
    addEventListener('resize', () => this.onWindowResized())
    // While the view is zoomed, scrolling brings pages in that were drawn ahead for the plain view.
    elements.container.addEventListener('scroll', () => this.onVisualViewportChanged(), { passive: true })
    window.visualViewport?.addEventListener('resize', () => this.onVisualViewportChanged())
    window.visualViewport?.addEventListener('scroll', () => this.onVisualViewportChanged())
  }

  async load(url: string, texts: Partial<PdfTexts> = {}) {
    this.texts = { loading: texts.loading ?? this.texts.loading, failed: texts.failed ?? this.texts.failed }
    const { loading, error } = this.elements
    loading.textContent = this.texts.loading
    loading.hidden = false
    error.hidden = true
    const load = ++this.loads
    try {
      await this.teardownDocument()
      if (load !== this.loads) return
      this.opening = openPdf(url)
      const document = await this.opening.opened
      if (load !== this.loads) return
      this.document = document
      await this.buildPlaceholders()
      if (load === this.loads) loading.hidden = true
    } catch (reason) {
      if (load !== this.loads) return
      console.error(`Failed to load PDF: ${describeError(reason)}`)
      this.showError(this.texts.failed)
    }
  }

  /** Lays out a block for every page, sized from page 1 alone; each corrects its height when it is drawn. */
  private async buildPlaceholders() {
    const { container } = this.elements
    const { numPages } = this.document!
    const observer = new IntersectionObserver(entries => this.onVisibilityChanged(entries), {
      root: container,
      rootMargin: `${PRE_RENDER_SCREENS * 100}% 0px`,
    })
    this.observer = observer
    const first = await this.document!.getPage(1)
    if (this.observer !== observer) return
    const { height } = first.getViewport({ scale: this.calculateScale(first) })
    first.cleanup()
    for (let index = 0; index < numPages; index++) {
      const wrapper = window.document.createElement('div')
      wrapper.className = 'page-wrapper'
      wrapper.dataset.index = String(index)
      wrapper.setAttribute('role', 'img')
      wrapper.setAttribute('aria-label', `${index + 1} / ${numPages}`)
      wrapper.style.height = `${height}px`
      container.append(wrapper)
      this.pages.push(idlePage(wrapper))
    }
    for (const { wrapper } of this.pages) observer.observe(wrapper)
  }

  private calculateScale(page: PDFPageProxy): number {
    return this.elements.container.clientWidth / page.getViewport({ scale: 1 }).width
  }

  private onVisibilityChanged(entries: IntersectionObserverEntry[]) {
    // One report can tell of a page that came and went: the last word counts.
    const entered = new Set<number>()
    for (const { target, isIntersecting } of entries) {
      const index = Number((target as HTMLElement).dataset.index)
      if (isIntersecting) entered.add(index)
      else {
        entered.delete(index)
        this.releasePage(index)
      }
    }
    if (entered.size) void this.renderInTurn([...entered])
  }

  /** Draws pages; the one being read gets the network and the renderer for itself first. */
  private async renderInTurn(indexes: readonly number[]) {
    const { scrollTop } = this.elements.container
    const isBelowTop = (index: number) => {
      const { wrapper } = this.pages[index]
      return wrapper.offsetTop + wrapper.offsetHeight > scrollTop
    }
    const read = indexes.find(isBelowTop) ?? indexes[0]
    const waiting = indexes
      .filter(index => index !== read)
      .map(index => ({ index, state: this.pages[index] }))
    await Promise.race([
      this.renderPage(read, 1),
      new Promise(resolve => setTimeout(resolve, LONGEST_HEAD_START)),
    ])
    for (const { index, state } of waiting) if (this.pages[index] === state) void this.renderPage(index, 1)
  }

  private async renderPage(index: number, zoomTier: number) {
    const state = this.pages[index]
    if (state.status !== 'idle') return
    state.status = 'rendering'
    state.renderedZoom = zoomTier
    try {
      const page = await this.document!.getPage(index + 1)
      if (!isHeld(state)) {
        page.cleanup()
        return
      }
      state.page = page
      const { canvas, task, height } = this.draw(page, zoomTier)
      state.canvas = canvas
      state.task = task
      this.setPageHeight(state.wrapper, height)
      state.wrapper.append(canvas)
      await task.promise
      state.task = null
      state.status = 'rendered'
      this.onVisualViewportChanged()
    } catch (reason) {
      // The page may have been released and drawn anew in the meantime, under another state.
      if (!isHeld(state)) return
      this.releasePage(index)
      reportUnlessCancelled(reason, `Error rendering page ${index + 1}`)
    }
  }

  /** Draws a page again in another quality, beside the shown canvas, which it replaces in one step. */
  private async upgradePage(index: number, zoomTier: number) {
    const state = this.pages[index]
    if (state.status !== 'rendered' || !state.page || !state.canvas || state.pendingTier === zoomTier) return
    cancelPendingRender(state)
    const { canvas, task } = this.draw(state.page, zoomTier)
    state.pendingTier = zoomTier
    state.pendingCanvas = canvas
    state.pendingTask = task
    try {
      await task.promise
      if (state.pendingTask !== task) return
      forgetPendingRender(state)
      if (state.canvas.isConnected) state.canvas.replaceWith(canvas)
      else state.wrapper.append(canvas)
      releaseCanvas(state.canvas)
      state.canvas = canvas
      state.renderedZoom = zoomTier
    } catch (reason) {
      if (state.pendingTask === task) forgetPendingRender(state)
      releaseCanvas(canvas)
      reportUnlessCancelled(reason, `Error upgrading page ${index + 1}`)
    }
  }

  private draw(page: PDFPageProxy, zoomTier: number) {
    const viewport = page.getViewport({ scale: this.calculateScale(page) })
    const ratio = calculatePixelRatio(viewport, zoomTier)
    const canvas = document.createElement('canvas')
    canvas.width = Math.floor(viewport.width * ratio)
    canvas.height = Math.floor(viewport.height * ratio)
    canvas.style.width = `${viewport.width}px`
    canvas.style.height = `${viewport.height}px`
    const task = page.render({
      canvas,
      canvasContext: canvas.getContext('2d')!,
      viewport,
      transform: ratio === 1 ? undefined : [ratio, 0, 0, ratio, 0, 0],
    })
    return { canvas, task, height: viewport.height }
  }

  /** Sets a page's height; what is being read stays in place when the page lies above it. */
  private setPageHeight(wrapper: HTMLElement, height: number) {
    const { container } = this.elements
    const before = wrapper.offsetHeight
    const isAbove = wrapper.offsetTop + before <= container.scrollTop
    wrapper.style.height = `${height}px`
    const growth = wrapper.offsetHeight - before
    if (isAbove && growth) container.scrollTop += growth
  }

  private onVisualViewportChanged() {
    clearTimeout(this.zoomTimer)
    this.zoomTimer = window.setTimeout(() => this.applyZoomQuality(), ZOOM_SETTLE_DELAY)
  }

  /** Sharpens the pages in view for the pinch zoom, and gives the pixels of all others back. */
  private applyZoomQuality() {
    const view = window.visualViewport
    if (!this.document || !view) return
    const zoomTier = quantizeZoom(view.scale || 1)
    const top = view.offsetTop
    const bottom = top + view.height
    this.pages.forEach((state, index) => {
      if (state.status === 'idle') return
      const box = state.wrapper.getBoundingClientRect()
      const target = box.bottom > top && box.top < bottom ? zoomTier : 1
      if (state.renderedZoom === target) cancelPendingRender(state)
      else void this.upgradePage(index, target)
    })
  }

  private releasePage(index: number) {
    const state = this.pages[index]
    disposePageResource(state)
    state.status = 'idle'
    // What is still on its way for the old state finds it idle and replaced, also when the page is drawn anew by then.
    this.pages[index] = idlePage(state.wrapper)
  }

  private onWindowResized() {
    const { container } = this.elements
    // Noted at once: pages that are drawn until the new layout move the place.
    if (!this.resizeTimer) this.placeToKeep = container.scrollTop / Math.max(container.scrollHeight, 1)
    clearTimeout(this.resizeTimer)
    this.resizeTimer = window.setTimeout(() => void this.layOutAgain(), RESIZE_SETTLE_DELAY)
  }

  private async layOutAgain() {
    this.resizeTimer = 0
    const { document, placeToKeep } = this
    if (!document) return
    const { container } = this.elements
    this.teardownPages()
    try {
      await this.buildPlaceholders()
      container.scrollTop = placeToKeep * container.scrollHeight
    } catch (reason) {
      if (this.document !== document) return
      console.error(`Failed to lay out PDF: ${describeError(reason)}`)
      this.showError(this.texts.failed)
    }
  }

  private teardownPages() {
    clearTimeout(this.zoomTimer)
    this.observer?.disconnect()
    this.observer = null
    this.pages.forEach((_state, index) => {
      this.releasePage(index)
    })
    this.pages = []
    this.elements.container.replaceChildren()
  }

  private async teardownDocument() {
    const { opening } = this
    this.teardownPages()
    this.document = null
    this.opening = null
    await opening?.close()
  }

  private showError(message: string) {
    this.elements.loading.hidden = true
    this.elements.error.textContent = message
    this.elements.error.hidden = false
  }
}

function idlePage(wrapper: HTMLElement): PdfPageState {
  return {
    wrapper,
    canvas: null,
    page: null,
    task: null,
    status: 'idle',
    renderedZoom: 1,
    pendingTask: null,
    pendingCanvas: null,
    pendingTier: 0,
  }
}

/** A released page is idle; asked again after each wait, when the compiler can't know of it. */
function isHeld(state: PdfPageState): boolean {
  return state.status !== 'idle'
}

function disposePageResource(state: PdfPageState) {
  state.task?.cancel()
  state.task = null
  cancelPendingRender(state)
  if (state.canvas) releaseCanvas(state.canvas)
  state.canvas = null
  state.page?.cleanup()
  state.page = null
  state.renderedZoom = 1
}

function cancelPendingRender(state: PdfPageState) {
  state.pendingTask?.cancel()
  if (state.pendingCanvas) releaseCanvas(state.pendingCanvas)
  forgetPendingRender(state)
}

function forgetPendingRender(state: PdfPageState) {
  state.pendingTask = null
  state.pendingCanvas = null
  state.pendingTier = 0
}

/** Removing a canvas alone leaves its pixels in memory until the next collection. */
function releaseCanvas(canvas: HTMLCanvasElement) {
  canvas.width = 0
  canvas.height = 0
  canvas.remove()
}

function reportUnlessCancelled(reason: unknown, what: string) {
  if ((reason as Error)?.name === 'RenderingCancelledException') return
  console.error(`${what}: ${describeError(reason)}`)
}

function describeError(error: unknown): string {
  if (!error) return 'unknown'
  const { name = 'Error', message = String(error) } = error as Partial<Error>
  // The renderer's messages name the address of the document.
  return withoutTokens(`${name}: ${message}`)
}
