import { existsSync, readFileSync, writeFileSync } from 'node:fs'
import { CODE } from '../../../src/rizi3/grid/core/model/contract.ts'
import type { GridServer } from '../../../src/rizi3/grid/core/server/gridServer.ts'

/** What is done to whole tables, outside the grid's own operations. */
export const TABLE_ACTION_PATHS = [
  '/npc/v2/note/auth/delete',
  '/note/auth/trash/restore',
  '/note/auth/grid/table/cut',
  '/note/auth/grid/table/copy',
  '/note/auth/grid/table/undo',
  '/note/auth/grid/table/redo',
]

export interface TableActionBody {
  ids?: readonly string[]
  tableId?: string
  action?: string
  sourceTableId?: string
  targetMemoId?: string
}

export const GONE = { code: CODE.notFound, msg: 'The table is in the trash', data: null }

/** Deletes, cuts, copies and brings back tables. Those that are gone stay in a file. */
export function createTableActions(server: GridServer, file: string) {
  const gone = new Set<string>(existsSync(file) ? JSON.parse(readFileSync(file, 'utf8')) : [])

  function move(tableIds: readonly string[], isGone: boolean) {
    for (const tableId of tableIds) {
      if (isGone) gone.add(tableId)
      else gone.delete(tableId)
    }
    writeFileSync(file, JSON.stringify([...gone]))
  }

  return {
    isGone: (tableId: string) => gone.has(tableId),
    carryOut(url: string, { ids = [], tableId = '', action, sourceTableId = '' }: TableActionBody) {
      const verb = url.split('?')[0].split('/').at(-1)
      if (verb === 'copy') {
        const localId = crypto.randomUUID()
        const copyId = `tbl_${localId}`
        if (!server.copy(sourceTableId, copyId)) return { ...GONE, msg: 'No such table' }
        const { name: title } = server.state.tables.get(copyId)!.table
        return { code: CODE.ok, msg: '', data: { tableId: copyId, localId, title } }
      }
      const comesBack = verb === 'restore' || verb === (action === 'PASTE' ? 'redo' : 'undo')
      move(tableId ? [tableId] : ids, !comesBack)
      return { code: CODE.ok, msg: '', data: null }
    },
  }
}
