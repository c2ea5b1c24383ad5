import type { ReactNode } from 'react'
import { createRoot } from 'react-dom/client'

/** Shows something that floats, outside of any component, until the returned function is called. */
export function mountPanel(render: (close: () => void) => ReactNode): () => void {
  const root = createRoot(document.createElement('div'))
  let isOpen = true
  function close() {
    if (!isOpen) return
    isOpen = false
    // React may be drawing right now.
    setTimeout(() => root.unmount())
  }
  root.render(render(close))
  return close
}
