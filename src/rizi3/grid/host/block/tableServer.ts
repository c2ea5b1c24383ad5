import { requestServer } from '../../../shell/services/requestServer.ts'
import { isGridMockMode } from '../hostMode.ts'

/** What was done to whole tables, as undo and redo need it. */
export interface TableAction {
  action: 'DELETE' | 'CUT' | 'PASTE'
  tableIds: readonly string[]
}

export type TableVerb = 'cut' | 'delete' | 'undo' | 'redo'

const PATIENCE_MS = 30_000

/** The server didn't answer, so the action may have been carried out or not. */
export class LostAnswerError extends Error {}

/** Has the server delete, cut or bring back tables. Rejects unless it did. */
export async function runGridClipboardAction(
  verb: TableVerb,
  { action, tableIds }: TableAction,
): Promise<void> {
  // Nobody but this page knows the tables of the standalone backend.
  if (!tableIds.length || isGridMockMode()) return
  if (action === 'DELETE') {
    const url = verb === 'undo' ? '/note/auth/trash/restore' : '/npc/v2/note/auth/delete'
    return post(url, { ids: tableIds })
  }
  for (const tableId of tableIds) {
    await post(`/note/auth/grid/table/${verb}`, { tableId, ...(verb !== 'cut' && { action }) })
  }
}

export interface TableCopy {
  tableId: string
  localId: string
  title: string
}

/** Has the server copy a table into a memo. */
export async function copyTable(sourceTableId: string, targetMemoId: string): Promise<unknown> {
  return ask('/note/auth/grid/table/copy', { sourceTableId, targetMemoId })
}

async function post(url: string, data: object): Promise<void> {
  await ask(url, data)
}

async function ask(url: string, data: object): Promise<unknown> {
  let timer: ReturnType<typeof setTimeout> | undefined
  const late = new Promise<{ code: number; data: null }>(resolve => {
    timer = setTimeout(() => resolve({ code: -1, data: null }), PATIENCE_MS)
  })
  const answer = await Promise.race([requestServer({ url, method: 'POST', data }), late])
  clearTimeout(timer)
  if (answer.code === -1) throw new LostAnswerError('Grid clipboard action failed')
  if (answer.code !== 0) throw new Error('Grid clipboard action failed')
  return answer.data
}
