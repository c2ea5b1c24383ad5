import { saveFile } from '../../../../common/saveFile.ts'

/** The size of a picture as it stands in an element that is wider or higher. Null while it has none. */
export function measureFittedSvgSize(svg: SVGSVGElement | null | undefined): Size | null {
  const box = svg?.getBoundingClientRect()
  if (!svg || !box?.width || !box.height) return null
  const natural = viewBoxSize(svg)
  if (!natural) return { width: box.width, height: box.height }
  const scale = Math.min(box.width / natural.width, box.height / natural.height)
  return { width: natural.width * scale, height: natural.height * scale }
}

interface Size {
  width: number
  height: number
}

function viewBoxSize(svg: SVGSVGElement): Size | null {
  const { width, height } = svg.viewBox.baseVal ?? {}
  return width && height ? { width, height } : null
}

const MARGIN = 16
/** Sharp on any screen. */
const SCALE = 2
/** Browsers refuse larger canvases, some of them without a word. */
const LONGEST_SIDE = 8192

/** Draws a picture as PNG on white. `fallbackScale` is how large one without a size of its own is shown. */
export async function diagramPng(svg: SVGSVGElement, { fallbackScale = 1 } = {}): Promise<HTMLCanvasElement> {
  const box = svg.getBoundingClientRect()
  const { width, height } = viewBoxSize(svg) ?? {
    width: box.width / fallbackScale,
    height: box.height / fallbackScale,
  }
  const copy = svg.cloneNode(true) as SVGSVGElement
  copy.setAttribute('width', String(width))
  copy.setAttribute('height', String(height))
  copy.style.maxWidth = ''
  const image = new Image()
  image.src = `data:image/svg+xml,${encodeURIComponent(new XMLSerializer().serializeToString(copy))}`
  await image.decode()

  const scale = Math.min(SCALE, LONGEST_SIDE / (Math.max(width, height) + 2 * MARGIN))
  const canvas = document.createElement('canvas')
  canvas.width = Math.round((width + 2 * MARGIN) * scale)
  canvas.height = Math.round((height + 2 * MARGIN) * scale)
  const context = canvas.getContext('2d')!
  context.scale(scale, scale)
  context.fillStyle = '#fff'
  context.fillRect(0, 0, canvas.width, canvas.height)
  context.drawImage(image, MARGIN, MARGIN, width, height)
  return canvas
}

/** Saves a picture as an image file. */
export async function downloadDiagramImage(svg: SVGSVGElement, options?: { fallbackScale?: number }) {
  const canvas = await diagramPng(svg, options)
  const blob = await new Promise<Blob | null>(done => canvas.toBlob(done, 'image/png'))
  if (!blob) throw new Error('The picture is too large')
  saveFile(blob, 'diagram.png')
}
