import { Platform } from '../../shell/platform.ts'

export interface PixelSize {
  width: number
  height: number
}

/** The size of an element's picture at a scale, in device pixels. */
export function exportCaptureSize(element: Element, scale: number): PixelSize {
  const { width, height } = element.getBoundingClientRect()
  return { width: Math.ceil(width * scale), height: Math.ceil(height * scale) }
}

export function exceedsCanvasLimit(size: PixelSize): boolean {
  return canvasFit(size) < 1
}

/** By how much a picture has to shrink to fit on one canvas: 1 if it fits. */
export function canvasFit({ width, height }: PixelSize): number {
  const { side, area } = canvasLimit()
  return Math.min(1, side / width, side / height, Math.sqrt(area / (width * height)))
}

let known: { side: number; area: number } | undefined

/** Beyond it, browsers give an empty canvas and no error. */
function canvasLimit() {
  known ??= {
    side: Platform.isWebKit() ? 16_384 : 32_767,
    area: (Platform.isIOS() ? largestSquareOfIOS() : 16_384) ** 2,
  }
  return known
}

/** Newer versions of iOS draw more than older ones. */
function largestSquareOfIOS(): number {
  const canvas = document.createElement('canvas')
  const side = 8192
  Object.assign(canvas, { width: side, height: side })
  const context = canvas.getContext('2d')
  context?.fillRect(side - 1, side - 1, 1, 1)
  const isDrawn = Boolean(context?.getImageData(side - 1, side - 1, 1, 1).data[3])
  // WebKit keeps the memory of a canvas until it is made smaller.
  Object.assign(canvas, { width: 0, height: 0 })
  return isDrawn ? side : 4096
}
