import { handleSetScale } from './mediaSize.ts'
import { showOnly } from './ownState.ts'
import { FAILED_PICTURE } from './placeholders.ts'

const MAX_RETRY = 2
const RETRY_DELAY = 1500
const CHANGED = ['src', 'style', 'data-fallback-stage', 'data-retry-count']

/**
 * The error hook of a picture. Its own address is tried three times in all, then its thumbnail three times; then a
 * placeholder stays. Whoever reads the note meanwhile still gets the picture's own address.
 */
export function errorImg(img: HTMLImageElement) {
  const { fallbackStage = 'origin', retryCount, thumbnail } = img.dataset
  const retries = Number.parseInt(retryCount ?? '', 10) || 0
  const address = img.getAttribute('src') ?? ''
  showOnly(img, CHANGED, () => {
    if (retries < MAX_RETRY) {
      img.dataset.retryCount = String(retries + 1)
      img.removeAttribute('src')
      setTimeout(() => tryAgain(img, address), RETRY_DELAY)
    } else if (fallbackStage === 'origin' && thumbnail && !address.includes(thumbnail)) {
      img.dataset.fallbackStage = 'thumbnail'
      img.dataset.retryCount = '0'
      img.setAttribute('src', thumbnail)
    } else {
      showPlaceholder(img)
    }
  })
}

function tryAgain(img: HTMLImageElement, address: string) {
  // The app may have given the picture another address meanwhile.
  if (!img.hasAttribute('src')) showOnly(img, CHANGED, () => img.setAttribute('src', address))
}

function showPlaceholder(img: HTMLImageElement) {
  img.style.width = `${screen.width}px`
  img.style.height = `${screen.width / 2}px`
  img.style.background = `#f2f3f5 url(${FAILED_PICTURE}) center / 48px no-repeat`
  // Else the browser draws its sign for a broken picture over the placeholder.
  img.style.content = 'var(--nothing)'
  img.addEventListener('load', () => showLatePicture(img), { once: true })
}

/** The app may get hold of a picture after all, and give it another address. */
function showLatePicture(img: HTMLImageElement) {
  showOnly(img, ['style'], () => {
    img.style.cssText = 'background: #ffffff'
  })
  handleSetScale()
}
