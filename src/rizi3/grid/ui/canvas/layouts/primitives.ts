import { createGroup, createImage, createRect, createText, type IGroup } from '@visactor/vtable/es/vrender'
import { FONT_FAMILY, SIZE } from '../../tokens.ts'

/** What the widget tells a layout of the cell that it draws. */
interface DrawnCell {
  col: number
  row: number
  table?: { getCellOriginRecord(col: number, row: number): { rowId?: string } | undefined }
  /** The stored value. */
  dataValue?: unknown
  /** The text that the widget would draw. */
  value?: unknown
  rect?: { width: number; height: number }
}

interface CellDrawing {
  rootContainer: IGroup
  /** The widget draws its own text too. */
  renderDefault: boolean
  enableCellPadding?: false
}

/** Draws a cell; nothing leaves it to the widget. */
export type CellLayout = (cell: DrawnCell) => CellDrawing | undefined

const KEPT_WIDTHS = 4000
const widths = new Map<string, number>()
let measurer: CanvasRenderingContext2D | null | undefined

export function textWidth(text: string, fontSize: number = SIZE.fontSizeBody): number {
  const key = `${fontSize} ${text}`
  const known = widths.get(key)
  if (known !== undefined) return known
  measurer ??= document.createElement('canvas').getContext('2d')
  if (!measurer) return text.length * fontSize * 0.6
  measurer.font = `${fontSize}px ${FONT_FAMILY}`
  const { width } = measurer.measureText(text)
  if (widths.size >= KEPT_WIDTHS) widths.clear()
  widths.set(key, width)
  return width
}

/** Draws things side by side, from the left edge of a cell to its right one. */
export function rowOf({ rect }: DrawnCell) {
  const { width = SIZE.colWidth, height = SIZE.rowHeight } = rect ?? {}
  const group = createGroup({ x: 0, y: 0, width, height, clip: true, pickable: false })
  const middle = height / 2
  let x = 0
  const place = (size: number, gap: number) => {
    const left = x + gap
    x = left + size
    return left
  }
  return {
    group,
    width,
    height,
    /** Takes room and gives its left edge. */
    place,
    /** Room left for the next thing, with the padding of the cell's end. */
    room: (gap: number = 0) => width - SIZE.paddingL - x - gap,
    text(text: string, options: { gap: number; fill: string; fontSize?: number; maxWidth: number }) {
      const { gap, fill, fontSize = SIZE.fontSizeBody, maxWidth } = options
      const size = Math.min(textWidth(text, fontSize), Math.max(maxWidth, 0))
      const left = place(size, gap)
      group.appendChild(
        createText({
          x: left,
          y: middle,
          text,
          fill,
          fontSize,
          fontFamily: FONT_FAMILY,
          textBaseline: 'middle',
          // The widget measures a little wider, and would cut the last letters.
          maxLineWidth: Math.max(maxWidth, 0),
          ellipsis: '…',
          pickable: false,
        }),
      )
    },
    rect(options: {
      gap: number
      width: number
      height: number
      radius: number
      fill: string
      stroke?: string
    }) {
      const { gap, radius, ...size } = options
      const left = place(size.width, gap)
      const y = middle - size.height / 2
      group.appendChild(
        createRect({ x: left, y, cornerRadius: radius, lineWidth: 1, pickable: false, ...size }),
      )
      return left
    },
    image(options: {
      gap: number
      width: number
      height: number
      radius?: number
      image: string | HTMLImageElement
    }) {
      const { gap, radius = 0, ...size } = options
      const left = place(size.width, gap)
      const y = middle - size.height / 2
      group.appendChild(createImage({ x: left, y, cornerRadius: radius, pickable: false, ...size }))
      return left
    },
    /** Goes back, to draw over what stands there. */
    back(by: number) {
      x -= by
    },
  }
}
