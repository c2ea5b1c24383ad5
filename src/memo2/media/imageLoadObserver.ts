interface ImageLoadOptions {
  container?: HTMLElement
  onLoad?(image: HTMLImageElement): void
  onError?(image: HTMLImageElement): void
}

declare global {
  interface Window {
    /** The app's own care for pictures that don't load. */
    errorImg?(image: HTMLImageElement): void
  }
}

/** Tells once for each picture in the container, now or later, whether it loaded or failed. */
export function observeImageLoads({
  container = document.body,
  onLoad,
  onError,
}: ImageLoadOptions): () => void {
  const seen = new WeakSet<HTMLImageElement>()

  function watch(image: HTMLImageElement) {
    if (seen.has(image)) return
    seen.add(image)
    const settle = (loaded: boolean) => (loaded ? onLoad : onError)?.(image)
    if (image.complete) {
      setTimeout(() => settle(image.naturalWidth > 0))
      return
    }
    image.addEventListener('load', () => settle(true), { once: true })
    image.addEventListener('error', () => settle(false), { once: true })
  }

  const observer = new MutationObserver(records => {
    for (const node of records.flatMap(record => [...record.addedNodes])) {
      if (node instanceof HTMLImageElement) watch(node)
      else if (node instanceof Element) node.querySelectorAll('img').forEach(watch)
    }
  })
  container.querySelectorAll('img').forEach(watch)
  observer.observe(container, { childList: true, subtree: true })
  return () => observer.disconnect()
}
