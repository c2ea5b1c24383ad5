const MARGIN = 20

/** Cuts the empty ground around a drawn map away. */
export function cropMindMapPreview(svg: string): string {
  try {
    const text = svg.replace(/white-space:\s*pre-wrap/g, 'white-space: nowrap; text-align: center')
    const drawing = new DOMParser().parseFromString(text, 'image/svg+xml').querySelector('svg')
    if (!drawing) return svg
    const { x, y, width, height } = measure(drawing)
    if (!width || !height) return svg
    const size = [width + 2 * MARGIN, height + 2 * MARGIN]
    const viewBox = [Math.max(0, x - MARGIN), Math.max(0, y - MARGIN), ...size]
    drawing.setAttribute('viewBox', viewBox.join(' '))
    drawing.setAttribute('width', String(Math.round(size[0])))
    drawing.setAttribute('height', String(Math.round(size[1])))
    drawing.removeAttribute('style')
    return new XMLSerializer().serializeToString(drawing)
  } catch {
    return svg
  }
}

function measure(drawing: SVGSVGElement): DOMRect {
  const copy = document.importNode(drawing, true)
  copy.style.cssText = 'position: absolute; visibility: hidden'
  document.body.append(copy)
  try {
    return copy.getBBox()
  } finally {
    copy.remove()
  }
}
