/**
 * Draws every part of the mail that is wider than the editing surface scaled down to its width, and tells the height of
 * the content. The parts stay the elements that they are, in boxes around them, so that no picture loads again.
 */
export function fitMailContentToWidth(root: HTMLElement): number {
  const { anchorNode, anchorOffset, focusNode, focusOffset } = getSelection()!
  unfitMailContent(root)
  const width = root.clientWidth
  for (const { part, extent } of measureParts(root)) {
    // A surface may be a fraction wider than its client width says.
    if (extent.width >= width + 1) wrapInScaleBox(part, extent, width)
  }
  // Parts that move drop out of what somebody has selected to copy it, while pictures still come.
  if (focusNode && root.contains(anchorNode) && root.contains(focusNode)) {
    getSelection()!.setBaseAndExtent(anchorNode!, anchorOffset, focusNode, focusOffset)
  }
  return root.scrollHeight
}

/** Takes the scale boxes away again. */
export function unfitMailContent(root: HTMLElement) {
  for (const box of root.querySelectorAll(':scope > [data-scale]')) {
    if (ownBoxes.has(box)) box.replaceWith(...box.firstElementChild!.childNodes)
  }
}

export interface BoxMeasure {
  width: number
  height: number
  scaleX: number
  scaleY: number
}

/** An element's box with its margins as it is seen, and the scale at which its children's margins are seen. */
export function measureElementBox(element: Element, scaleX = 1, scaleY = 1): BoxMeasure {
  const style = getComputedStyle(element)
  if (style.display === 'none') return { width: 0, height: 0, scaleX, scaleY }
  // The rectangle already holds every transform around the element and its own.
  const box = element.getBoundingClientRect()
  const own = new DOMMatrixReadOnly(style.transform === 'none' ? '' : style.transform)
  return {
    width: box.width + (pixels(style.marginLeft) + pixels(style.marginRight)) * scaleX,
    height: box.height + (pixels(style.marginTop) + pixels(style.marginBottom)) * scaleY,
    scaleX: scaleX * own.a,
    scaleY: scaleY * own.d,
  }
}

/** The largest width and height found on an element and everything in it. */
export function measureDeepExtent(element: Element, scaleX = 1, scaleY = 1): Extent {
  const extent = measureElementBox(element, scaleX, scaleY)
  if (getComputedStyle(element).display === 'none') return extent
  for (const child of element.children) {
    const inner = measureDeepExtent(child, extent.scaleX, extent.scaleY)
    extent.width = Math.max(extent.width, inner.width)
    extent.height = Math.max(extent.height, inner.height)
  }
  return extent
}

type Extent = Pick<BoxMeasure, 'width' | 'height'>

/** The boxes made here: a mail may bring the attribute, too. */
const ownBoxes = new WeakSet<Element>()

function measureParts(root: HTMLElement) {
  const parts = [...root.children] as HTMLElement[]
  const restoreStyles = rememberStyles(parts)
  // A floating part is as wide as its content wants to be. All float at once, so that the page is laid out once.
  for (const { style } of parts) {
    style.float = 'left'
    style.position = 'relative'
  }
  const measured = parts.map(part => ({ part, extent: measureDeepExtent(part) }))
  restoreStyles()
  return measured
}

function rememberStyles(elements: readonly HTMLElement[]): () => void {
  const styles = new Map(elements.map(element => [element, element.getAttribute('style')]))
  return () => {
    for (const [element, style] of styles) {
      // Chromium leaves an empty attribute when it removes one that scripts have changed, unless it's written first.
      element.setAttribute('style', style ?? '')
      if (style === null) element.removeAttribute('style')
    }
  }
}

function wrapInScaleBox(part: HTMLElement, { width, height }: Extent, surfaceWidth: number) {
  const scale = surfaceWidth / width
  const box = document.createElement('div')
  const inner = document.createElement('div')
  box.style.cssText = `position: relative; width: ${surfaceWidth}px; height: ${height * scale}px; overflow: hidden`
  box.dataset.scale = 'true'
  inner.style.cssText = `position: absolute; left: 0; top: 0; width: ${width}px; height: ${height}px; transform: scale(${scale}); transform-origin: 0 0`
  part.replaceWith(box)
  inner.append(part)
  box.append(inner)
  ownBoxes.add(box)
}

function pixels(value: string): number {
  return Number.parseFloat(value) || 0
}
