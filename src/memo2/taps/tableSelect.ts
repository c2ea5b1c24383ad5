import type Quill from 'quill/core.js'
import { MemoCommand } from '../commands.ts'
import { sendMemoCommand } from '../senders.ts'
import type { TableSelection } from '../table/tableTools.ts'

/** Tells the app of a selected row or column, for which it shows its menu. */
export function setupTableSelectEvents(editor: Quill): void {
  const forward = (event: string, cmdId: number) =>
    editor.root.addEventListener(event, ({ detail }: CustomEventInit<TableSelection>) => {
      const { rowIndex, colIndex, screenX, screenY, cellWidth, cellHeight } = detail!
      const index = rowIndex ?? colIndex
      sendMemoCommand({ cmdId, params: { index, screenX, screenY, width: cellWidth, height: cellHeight } })
    })
  forward('vorra-table-row-select', MemoCommand.TABLE_ROW_OPERATION)
  forward('vorra-table-column-select', MemoCommand.TABLE_COL_OPERATION)
}
