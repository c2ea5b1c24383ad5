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
class LostAnswerError extends Error {}

/** Has the server delete, cut or bring back tables: all of them, or none. Rejects unless it did. */
export async function runGridClipboardAction(verb: TableVerb, action: TableAction): Promise<void> {
  const { tableIds } = action
  const batches = action.action === 'DELETE' ? [tableIds] : tableIds.map(id => [id])
  for (const [place, batch] of batches.entries()) {
    try {
      await run(verb, action.action, batch)
    } catch (error) {
      // Whatever became of a removal whose answer is lost, the memo still shows the table.
      const isUnclear = error instanceof LostAnswerError && isRemoval(verb, action)
      const done = batches.slice(0, isUnclear ? place + 1 : place).flat()
      await takeBackTables(verb, { ...action, tableIds: done }).catch(() => {})
      throw error
    }
  }
}

/** Takes an action back for as many tables as possible. Rejects unless that worked for all. */
export async function takeBackTables(verb: TableVerb, { action, tableIds }: TableAction): Promise<void> {
  const opposite = verb === 'undo' ? 'redo' : 'undo'
  const results = await Promise.allSettled(tableIds.map(tableId => run(opposite, action, [tableId])))
  const failure = results.find(result => result.status === 'rejected')
  if (failure) throw failure.reason
}

/** Whether the tables are gone afterwards. */
export const isRemoval = (verb: TableVerb, { action }: TableAction) =>
  (verb === 'undo') === (action === 'PASTE')

async function run(verb: TableVerb, action: TableAction['action'], tableIds: readonly string[]) {
  // Nobody but this page knows the tables of the standalone backend.
  if (!tableIds.length || isGridMockMode()) return
  if (action === 'DELETE') {
    const url = verb === 'undo' ? '/note/auth/trash/restore' : '/npc/v2/note/auth/delete'
    return post(url, { ids: tableIds })
  }
  const [tableId] = tableIds
  return post(`/note/auth/grid/table/${verb}`, { tableId, ...(verb !== 'cut' && { action }) })
}

/** Lets open tables bring what waits in them to the server, and rejects while it lacks something. */
export async function sendUnsentEdits(tableIds: readonly string[]): Promise<void> {
  const { sendUnsentTables } = await import('../../core/index.ts')
  if (!(await sendUnsentTables(tableIds))) throw new Error('The database has unsent edits')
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
