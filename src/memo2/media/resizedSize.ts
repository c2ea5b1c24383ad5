export type Direction = 'nw' | 'ne' | 'sw' | 'se'

export interface Size {
  width: number
  height: number
}

const MIN_WIDTH = 50

/**
 * The size of a picture whose handle was dragged sideways. Its proportions stay, within the limits of its width. A
 * picture that is wider than the limit may keep less than the smallest height.
 */
export function resizedSize(start: Size, direction: Direction, movedX: number, maxWidth: number): Size {
  const wanted = direction.endsWith('e') ? start.width + movedX : start.width - movedX
  const width = Math.min(Math.max(wanted, MIN_WIDTH), Math.max(maxWidth, MIN_WIDTH))
  return { width, height: (width * start.height) / start.width }
}
