import { styleRoot } from '../../ui/styleRoot.ts'

interface ImageWaitOptions {
  /** An element, or a selector of one. */
  root?: string | Element
  selector?: string
  /** 0 waits without a limit. */
  timeoutMs?: number
  debug?: boolean
}

interface ImageWaitResult {
  total: number
  loaded: number
  errored: number
  pending: number
  timedOut: boolean
  imgs: HTMLImageElement[]
}

/** Waits until each picture of an element has loaded or failed, and tells how many did. */
export function waitAllImagesLoadedShare({
  root = '#root',
  selector = 'img',
  timeoutMs = 0,
  debug = false,
}: ImageWaitOptions = {}) {
  const element = typeof root === 'string' ? styleRoot().querySelector(root) : root
  const imgs = [...(element?.querySelectorAll(selector) ?? [])].filter(
    each => each instanceof HTMLImageElement && !each.classList.contains('ProseMirror-separator'),
  ) as HTMLImageElement[]
  if (debug) console.log('[waitAllImagesLoadedShare] imgs:', imgs)
  const waiting = new Set(imgs)
  const count = { loaded: 0, errored: 0 }

  return new Promise<ImageWaitResult>(resolve => {
    const end = (timedOut: boolean) => {
      clearTimeout(timer)
      resolve({ total: imgs.length, ...count, pending: waiting.size, timedOut, imgs })
    }
    const timer = timeoutMs > 0 ? setTimeout(end, timeoutMs, true) : undefined
    const settle = (image: HTMLImageElement, outcome: keyof typeof count) => {
      if (waiting.delete(image)) count[outcome]++
      if (!waiting.size) end(false)
    }
    if (!imgs.length) end(false)
    for (const image of imgs) {
      if (image.complete) settle(image, image.naturalWidth > 0 ? 'loaded' : 'errored')
      image.addEventListener('load', () => settle(image, 'loaded'), { once: true })
      image.addEventListener('error', () => settle(image, 'errored'), { once: true })
    }
  })
}
