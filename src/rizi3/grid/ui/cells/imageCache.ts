import { createEmitter } from '../../../../common/createEmitter.ts'

/** Images that cells draw, by address. */
const images = new Map<string, HTMLImageElement>()
const failed = new Set<string>()
const pins = new Map<string, number>()
const changes = createEmitter()

const MOST_IMAGES = 128
const MOST_FAILED = 256
/** In ms. */
const MOST_LOADING = 10_000

/** Calls the listener when cells may look different, because an image arrived or an upload went on. */
export const subscribeCellImages = changes.subscribe

/** Has the grids on the page draw their pictures and files again. */
export const requestAttachmentRepaint = (): void => changes.emit()

/** The image once it is ready. The first call loads it; a failed one isn't asked for again soon. */
export function loadCachedImage(url: string): HTMLImageElement | undefined {
  if (failed.has(url)) return undefined
  const known = images.get(url)
  if (known) return isReady(known) ? known : undefined
  const image = new Image()
  image.crossOrigin = 'anonymous'
  image.onload = requestAttachmentRepaint
  image.onerror = () => {
    failed.add(url)
    requestAttachmentRepaint()
  }
  images.set(url, image)
  trim()
  if (failed.size > MOST_FAILED) failed.clear()
  image.src = url
  return isReady(image) ? image : undefined
}

function pinImage(url: string): () => void {
  pins.set(url, (pins.get(url) ?? 0) + 1)
  let isHeld = true
  return () => {
    if (!isHeld) return
    isHeld = false
    const left = pins.get(url)! - 1
    if (left) pins.set(url, left)
    else pins.delete(url)
    trim()
  }
}

/** Loads an image and keeps it in the cache until the returned function is called. */
export async function holdImage(url: string): Promise<() => void> {
  const release = pinImage(url)
  loadCachedImage(url)
  const image = images.get(url)
  if (image && !failed.has(url) && (await isLoaded(image))) return release
  release()
  throw new Error('Database 附件图片无法加载')
}

function isLoaded(image: HTMLImageElement): Promise<boolean> {
  return new Promise(resolve => {
    const end = () => {
      clearTimeout(timer)
      resolve(isReady(image))
    }
    const timer = setTimeout(end, MOST_LOADING)
    image.addEventListener('load', end, { once: true })
    image.addEventListener('error', end, { once: true })
    if (image.complete) end()
  })
}

const isReady = (image: HTMLImageElement) => image.complete && image.naturalWidth > 0

function trim() {
  for (const url of images.keys()) {
    if (images.size <= MOST_IMAGES) return
    if (!pins.has(url)) images.delete(url)
  }
}
