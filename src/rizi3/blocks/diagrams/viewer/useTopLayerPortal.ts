import { useEffect, useState } from 'react'
import { overlayLayer } from '../../../ui/overlays/overlayLayer.ts'
import { styleRoot } from '../../../ui/styleRoot.ts'

/** An element over the whole window, in the outermost page that this one may reach. It goes with the component. */
export function useTopLayerPortal(): HTMLElement {
  const [{ container, place }] = useState(createLayer)
  useEffect(() => {
    place()
    return () =>
      (container.getRootNode() as ShadowRoot).host?.matches('.diagram-viewer-host')
        ? ((container.getRootNode() as ShadowRoot).host as HTMLElement).remove()
        : container.remove()
  }, [container, place])
  return container
}

function createLayer() {
  const outer = outermostDocument()
  const container = outer.createElement('div')
  container.className = 'diagram-viewer-layer'
  // The ground is white in both themes.
  container.dataset.richkitTheme = 'light'
  const place = () => {
    if (outer === document) overlayLayer().append(container)
    else placeOutside(outer, container)
  }
  return { container, place }
}

/** In a shadow root, the page's styles reach the viewer and leave the other document alone. */
function placeOutside(outer: Document, container: HTMLElement) {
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
  outer.body.append(host)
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
