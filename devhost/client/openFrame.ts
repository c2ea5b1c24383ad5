const PREPARED = new Map<Window, (page: Window) => void>()

declare global {
  interface Window {
    /** Called by a page of this host from its first script on, so that it finds the app around it. */
    prepareFrame?(page: Window): void
  }
}

window.prepareFrame = page => {
  // Many hosts serve the pages over plain http, where browsers lack it.
  Object.assign(page.crypto, { randomUUID: undefined })
  PREPARED.get(page)?.(page)
}

/** Opens a page of the app in a frame. `prepare` gets the page's window before any of its scripts runs. */
export function openFrame(parent: HTMLElement, page: string, prepare: (page: Window) => void) {
  const frame = document.createElement('iframe')
  frame.title = page
  parent.append(frame)
  const view = frame.contentWindow!
  PREPARED.set(view, prepare)
  frame.src = `/${page}`
  return {
    frame,
    view,
    close() {
      PREPARED.delete(view)
      frame.remove()
    },
  }
}
