import { PICTURE_RATIO, type Widget } from '../canvas/createWidget.ts'
import { EXPORT_BITMAP_MAX_PIXELS, EXPORT_BITMAP_MAX_SIDE } from './exportColumns.ts'

/** Device pixels per CSS pixel where a sharper picture would be too large. */
const SNAPSHOT_MIN_RATIO = 1

/** One PNG of a table that is on screen, with all rows and columns that fit on it. Null when it can't be drawn. */
export function snapshotGridImage(widget: Widget | null): string | null {
  if (!widget) return null
  const container = widget.getContainer()
  const { pixelRatio, scrollLeft, scrollTop } = widget
  const { width, height } = container.style
  try {
    widget.scrollLeft = 0
    widget.scrollTop = 0
    const full = { width: widget.getAllColsWidth(), height: widget.getAllRowsHeight() }
    const shown = { width: container.clientWidth, height: container.clientHeight }
    const ratio = Math.max(PICTURE_RATIO, pixelRatio)
    const fit = planSnapshotFit({ full, shown, ratio, columnWidths: widget.getColsWidths() })
    if (fit.height < full.height - 1)
      console.warn('[grid] 导出快照受位图上限限制，未能容纳全部行', full.height, fit.height, fit.ratio)
    if (fit.width < full.width - 1)
      console.warn('[grid] 导出快照受位图上限限制，右侧列未能全部画入', full.width, fit.width, fit.ratio)
    resize(fit.ratio, `${fit.width}px`, `${fit.height}px`)
    return widget.exportImg()
  } catch {
    return null
  } finally {
    resize(pixelRatio, width, height)
    widget.scrollLeft = scrollLeft
    widget.scrollTop = scrollTop
  }

  function resize(ratio: number, width: string, height: string) {
    Object.assign(container.style, { width, height })
    widget!.setPixelRatio(ratio)
    widget!.resize()
    widget!.render()
  }
}

interface Size {
  width: number
  height: number
}

interface SnapshotSizes {
  /** Of all rows and columns, in CSS pixels. */
  full: Size
  /** Of the part on screen. */
  shown: Size
  columnWidths: readonly number[]
  /** The wanted device pixels per CSS pixel. */
  ratio: number
}

/** How large and how sharp a picture of a table can be. What doesn't fit is cut off behind a whole column. */
export function planSnapshotFit({
  full,
  shown,
  columnWidths,
  ratio,
}: SnapshotSizes): Size & { ratio: number } {
  if (!(full.width > 0 && full.height > 0)) return { ...shown, ratio }
  const wanted = { width: Math.max(full.width, shown.width), height: Math.max(full.height, shown.height) }
  for (let sharp = ratio; sharp >= SNAPSHOT_MIN_RATIO; sharp--)
    if (fitsBitmap(wanted, sharp)) return { ...wanted, ratio: sharp }
  const side = Math.floor(EXPORT_BITMAP_MAX_SIDE / SNAPSHOT_MIN_RATIO)
  const width = wanted.width <= side ? wanted.width : widthOnColumnBoundary(columnWidths, side)
  const area = Math.floor(EXPORT_BITMAP_MAX_PIXELS / (width * SNAPSHOT_MIN_RATIO ** 2))
  return { width, height: Math.min(wanted.height, side, area), ratio: SNAPSHOT_MIN_RATIO }
}

function fitsBitmap({ width, height }: Size, ratio: number): boolean {
  const [across, down] = [width * ratio, height * ratio]
  return Math.max(across, down) <= EXPORT_BITMAP_MAX_SIDE && across * down <= EXPORT_BITMAP_MAX_PIXELS
}

/** The width of the first columns that fit; of a single one that doesn't, as much as does. */
function widthOnColumnBoundary(widths: readonly number[], limit: number): number {
  let width = 0
  for (const each of widths) {
    if (width + each > limit) break
    width += each
  }
  return width || limit
}
