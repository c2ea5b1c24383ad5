import { GRID_API, type GridOperation } from '../../../src/rizi3/grid/core/model/contract.ts'
import type { GridServer } from '../../../src/rizi3/grid/core/server/gridServer.ts'
import type { Actor } from '../../../src/rizi3/grid/core/server/operation.ts'

export const IDENTITY_PATH = '/npc/v1/note/auth/save'

const FIRST_ROWS = 3

/** Gives a block of a memo its table: the same one for the same block, made when it is asked for the first time. */
export function tableOfBlock(
  server: GridServer,
  body: Record<string, unknown>,
  actor: Actor,
): { id: string } {
  const tableId = `tbl_${body.localId}`
  const ask = (operation: GridOperation, data: object = {}) =>
    server.request({ url: GRID_API[operation], body: { tableId, ...data } }, actor)
  if (!server.state.tables.has(tableId)) {
    ask('table/get')
    for (let row = 0; body.initializeGridRows && row < FIRST_ROWS; row++) ask('row/create', { data: {} })
  }
  return { id: tableId }
}
