declare global {
  interface Window {
    /** The app's own care for pictures that don't load. */
    errorImg?(image: HTMLImageElement): void
  }
}

/** Tells once for each picture in the container, now or later, whether it loaded or failed. */
export function observeImageLoads(
  container: HTMLElement,
  onSettled: (image: HTMLImageElement, hasLoaded: boolean) => void,
): void {
  const images = container.getElementsByTagName('img')
  const seen = new WeakSet<HTMLImageElement>()

  function watchNewImages() {
    for (const image of images) {
      if (seen.has(image)) continue
      seen.add(image)
      if (image.complete) {
        setTimeout(() => onSettled(image, image.naturalWidth > 0))
        continue
      }
      image.addEventListener('load', () => onSettled(image, true), { once: true })
      image.addEventListener('error', () => onSettled(image, false), { once: true })
    }
  }

  watchNewImages()
  new MutationObserver(watchNewImages).observe(container, { childList: true, subtree: true })
}
