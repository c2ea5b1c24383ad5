import { addStyles, styleRoot } from '../styleRoot.ts'
import layerStyles from './overlayLayer.css?inline'

addStyles(layerStyles)

let layer: HTMLElement | undefined

/** The element above the page that holds everything that floats: menus, popovers, dialogs, tooltips, toasts. */
export function overlayLayer(): HTMLElement {
  layer ??= Object.assign(document.createElement('div'), { className: 'richkit-layer' })
  if (!layer.isConnected) {
    const root = styleRoot()
    const place = root instanceof Document ? root.body : root
    place.append(layer)
  }
  return layer
}
