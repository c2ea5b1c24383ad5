import type { GridAttachment } from '../../core/index.ts'

export interface Tile {
  file: GridAttachment
  width: number
}

interface Size {
  width: number
  height: number
}

const GAP = 8
/** Room for the number of files that aren't shown. */
const REST = 32
/** A file whose name can't be read any more. */
const NARROWEST_FILE = 56

/** How many files fit side by side, and how wide each is. A picture keeps its proportions. */
export function fitTiles(
  files: readonly GridAttachment[],
  room: number,
  sizeOf: (file: GridAttachment) => Size | undefined,
): { tiles: Tile[]; hidden: number } {
  const tiles: Tile[] = []
  let used = 0
  for (const [place, file] of files.entries()) {
    const size = file.type === 'Image' ? sizeOf(file) : undefined
    const natural =
      file.type === 'File' ? 110 : size?.height ? Math.min(40, (22 * size.width) / size.height + 2) : 40
    const gap = place ? GAP : 0
    const left = room - used - gap - (place < files.length - 1 ? REST : 0)
    const width = Math.max(0, Math.min(natural, left))
    const least = place && file.type === 'File' ? NARROWEST_FILE : place ? natural : Math.min(24, natural)
    if (width < least) break
    tiles.push({ file, width })
    used += gap + width
  }
  return { tiles, hidden: files.length - tiles.length }
}
