import { translate } from '../../shell/i18n.ts'
import { overlayLayer } from '../../ui/overlays/overlayLayer.ts'
import type { LineOrientation } from '../operations/resolveTable.ts'

/** The picture under the pointer while lines are dragged: how many there are. The caller removes it. */
export function createDragCountGhost(orientation: LineOrientation, count: number): HTMLElement {
  const ghost = document.createElement('div')
  ghost.className = 'richkit-table-drag-count'
  ghost.textContent = translate(
    orientation === 'row' ? 'memo.table.drag.count.row' : 'memo.table.drag.count.column',
    { count },
  )
  overlayLayer().append(ghost)
  return ghost
}
