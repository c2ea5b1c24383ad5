import { useEffect, useState } from 'react'
import { overlayLayer } from '../../../ui/overlays/overlayLayer.ts'
import { styleRoot } from '../../../ui/styleRoot.ts'
import themeStyles from '../../../ui/theme.css?inline'

/** An element over the whole window, in the outermost page that this one may reach. It goes with the component. */
export function useTopLayerPortal(): HTMLElement {
  const [{ container, place }] = useState(createLayer)
  useEffect(place, [place])
  return container
}

function createLayer() {
  const outer = outermostDocument()
  const container = outer.createElement('div')
  container.className = 'diagram-viewer-layer'
  // The ground is white in both themes. The theme's own sheet stands in the page and reaches into no shadow root.
  container.dataset.richkitTheme = 'light'
  const theme = outer.createElement('style')
  theme.textContent = themeStyles
  container.append(theme)

  /** Puts it into its page, and returns what takes it away. */
  const place = () => {
    const isHere = outer === document
    const layer = isHere ? container : withOwnStyles(outer, container)
    const parent = isHere ? overlayLayer() : outer.body
    parent.append(layer)
    return () => layer.remove()
  }
  return { container, place }
}

/** In a shadow root, this page's styles reach the viewer and leave the other document alone. */
function withOwnStyles(outer: Document, container: HTMLElement): HTMLElement {
  const host = outer.createElement('div')
  host.className = 'diagram-viewer-host'
  host.style.cssText = 'position: fixed; inset: 0; z-index: 2147483647'
  const root = host.attachShadow({ mode: 'open' })
  for (const sheet of styleRoot().querySelectorAll('style, link[rel~="stylesheet"]')) {
    try {
      root.append(outer.importNode(sheet, true))
    } catch (error) {
      console.warn('[CodeDiagram] 样式无法复制:', error)
    }
  }
  root.append(container)
  return host
}

function outermostDocument(): Document {
  let reached = document
  for (const view of [window.parent, window.top]) {
    try {
      if (view?.document.body) reached = view.document
    } catch {
      // A page of another site.
    }
  }
  return reached
}
