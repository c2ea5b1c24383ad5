/** The largest bitmap that every web view can draw, in device pixels: iOS allows no more pixels. */
export const EXPORT_BITMAP_MAX_PIXELS = 16_777_216
export const EXPORT_BITMAP_MAX_SIDE = 8192

/** Neighbouring columns that fit on one picture. */
interface ColumnSegment {
  /** The place of its first column. */
  first: number
  widths: number[]
}

/** Spreads columns over pictures that are no wider than `availableWidth`, in CSS pixels. */
export function splitExportColumns(widths: readonly number[], availableWidth: number): ColumnSegment[] {
  if (!widths.length || ![availableWidth, ...widths].every(size => Number.isFinite(size) && size > 0)) {
    throw new Error('Database 导出尺寸无效')
  }
  const limit = Math.min(availableWidth, EXPORT_BITMAP_MAX_SIDE / 2)
  const segments: ColumnSegment[] = []
  let room = 0
  for (const [place, width] of widths.entries()) {
    const capped = Math.min(width, limit)
    if (capped > room) {
      segments.push({ first: place, widths: [] })
      room = limit
    }
    segments.at(-1)!.widths.push(capped)
    room -= capped
  }
  return segments
}
