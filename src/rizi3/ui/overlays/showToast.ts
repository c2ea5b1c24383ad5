import { addStyles } from '../styleRoot.ts'
import { overlayLayer } from './overlayLayer.ts'
import toastStyles from './toast.css?inline'

addStyles(toastStyles)

/** How long a toast stays, in ms. */
const SHORT = 2500
const LONG = 5000

let region: HTMLElement | undefined

/** Shows a short message inside the page for a moment. It needs no answer and never takes the focus. */
export function showToast(text: string, type: 'success' | 'error' | 'info' = 'info'): void {
  const toast = document.createElement('div')
  toast.className = `richkit-toast is-${type}`
  toast.textContent = text
  // The region must have been there for a moment, or screen readers miss its first message.
  const isNew = !region
  const place = toastRegion()
  const show = () => {
    // A refused key may be held down.
    if ([...place.children].some(({ textContent }) => textContent === text)) return
    place.append(toast)
    setTimeout(() => toast.remove(), type === 'error' || text.length > 40 ? LONG : SHORT)
  }
  if (isNew) requestAnimationFrame(show)
  else show()
}

function toastRegion(): HTMLElement {
  region ??= Object.assign(document.createElement('div'), { className: 'richkit-toasts', role: 'status' })
  if (!region.isConnected) overlayLayer().append(region)
  return region
}
