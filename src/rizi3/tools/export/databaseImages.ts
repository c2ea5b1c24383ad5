import type { GridExportSnapshot } from '../../grid/ui/export/captureGridSnapshot.ts'
import type { GridExportTile } from '../../grid/ui/export/renderGridImages.ts'

/** The tables of databases, without what stands around them. One that can't be shown has none. */
export const GRID_BLOCK_SELECTOR = '[data-grid-export-surface]'

const MOST_TIME = 45_000
const MOST_SNAPSHOT_TEXT = 16 * 1024 * 1024
const MOST_IMAGE_TEXT = 64 * 1024 * 1024

/** Reads what all databases of a memo show, in their order; null for one that can't be loaded. */
export async function captureGridSnapshotsForExport(source: Element): Promise<(GridExportSnapshot | null)[]> {
  const tables = [...source.querySelectorAll(GRID_BLOCK_SELECTOR)]
  if (!tables.length) return []
  const blocks = tables.map(table => table.closest('[data-type="gridTable"]') ?? table)
  const { captureGridExportSnapshot } = await import('../../grid/ui/export/captureGridSnapshot.ts')
  let timer: ReturnType<typeof setTimeout> | undefined
  const tooLate = new Promise<never>((_, reject) => {
    timer = setTimeout(() => reject(new Error('Database 导出超时')), MOST_TIME)
  })
  const captured = Promise.all(tables.map(captureGridExportSnapshot))
  const all = await Promise.race([captured, tooLate]).finally(() => clearTimeout(timer))
  if (!blocks.every(block => source.contains(block))) throw new Error('Database 视图已变化，请重新导出')
  // A table that turns out to be deleted or refused gives way to a notice, which is exported like text.
  const snapshots = all.filter((_, at) => source.contains(tables[at]))
  if (JSON.stringify(snapshots).length > MOST_SNAPSHOT_TEXT) throw new Error('Database 导出内容过大')
  return snapshots
}

/** Puts pictures of whole tables in the place of the databases of a clone. */
export async function renderGridSnapshotsIntoExport(
  clone: Element,
  snapshots: readonly (GridExportSnapshot | null)[],
  availableWidth: number,
  availableHeight: number,
): Promise<void> {
  const blocks = [...clone.querySelectorAll<HTMLElement>(GRID_BLOCK_SELECTOR)]
  if (snapshots.length !== blocks.length) throw new Error('Database 导出内容与源文档不一致')
  if (!blocks.length) return
  const { renderGridExportImages } = await import('../../grid/ui/export/renderGridImages.ts')
  const cancel = new AbortController()
  const timer = setTimeout(() => cancel.abort(), MOST_TIME)
  let textLength = 0
  try {
    for (const [at, block] of blocks.entries()) {
      const snapshot = snapshots[at]
      if (!snapshot) continue
      const options = {
        availableWidth: widthFor(block, availableWidth),
        availableHeight,
        signal: cancel.signal,
      }
      const tiles = await renderGridExportImages(snapshot, options)
      textLength += tiles.reduce((length, { dataUrl }) => length + dataUrl.length, 0)
      if (textLength > MOST_IMAGE_TEXT) throw new Error('Database 导出内容过大')
      block.style.cssText = 'overflow:visible;width:100%;min-width:0;height:auto;max-height:none'
      block.replaceChildren(...tiles.map(tile => tileElement(tile, snapshot.name)))
    }
  } finally {
    clearTimeout(timer)
  }
}

/** In a column or a quote, a table has only the width of that. */
export function widthFor(block: Element, availableWidth: number): number {
  const place = block.closest('[data-type="column"], blockquote')
  if (!place) return availableWidth
  const { paddingLeft, paddingRight } = getComputedStyle(place)
  const inner = place.clientWidth - Number.parseFloat(paddingLeft) - Number.parseFloat(paddingRight)
  return inner > 0 ? Math.min(inner, availableWidth) : availableWidth
}

function tileElement(tile: GridExportTile, name: string): HTMLElement {
  const { dataUrl, width, label, column, columns, firstRow } = tile
  const element = document.createElement('div')
  element.dataset.gridExportSegment = ''
  element.style.cssText = 'margin-bottom:12px;break-inside:avoid'
  if (firstRow && (label || columns > 1)) {
    const caption = document.createElement('div')
    caption.textContent = [name, label, columns > 1 && `${column}/${columns}`].filter(Boolean).join(' · ')
    caption.style.cssText =
      'padding:4px 8px;background:#f1f5f9;color:#475569;font-size:11px;line-height:16px;overflow-wrap:anywhere'
    element.append(caption)
  }
  const image = document.createElement('img')
  image.src = dataUrl
  image.alt = name
  image.dataset.gridSnapshot = ''
  image.style.cssText = `display:block;width:${width}px;max-width:100%;height:auto`
  element.append(image)
  return element
}
