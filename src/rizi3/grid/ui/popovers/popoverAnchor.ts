/** What a popover stands beside: an element, or a place in a canvas that scrolls by itself. */
export interface PopoverAnchor {
  el?: HTMLElement | null
  /** In viewport pixels; null when the place is gone or out of sight. */
  rect(): AnchorRect | null
}

interface AnchorRect {
  x: number
  y: number
  width: number
  height: number
}

export function elementAnchor(el: HTMLElement): PopoverAnchor {
  return { el, rect: () => (el.isConnected ? el.getBoundingClientRect() : null) }
}

export function staticAnchor(rect: AnchorRect): PopoverAnchor {
  return { rect: () => rect }
}

/** The same place for the controls of the interface. */
export function toFloatingAnchor({ el, rect }: PopoverAnchor) {
  return {
    contextElement: el ?? undefined,
    getBoundingClientRect() {
      const { x, y, width, height } = rect() ?? {
        x: window.innerWidth / 2,
        y: window.innerHeight / 3,
        width: 0,
        height: 0,
      }
      return new DOMRect(x, y, width, height)
    },
  }
}
