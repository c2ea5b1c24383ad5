import { createEmitter } from '../../../../common/createEmitter.ts'
import { getRuntime } from '../runtime.ts'

type TableIds = Readonly<Record<string, string>>

const keyOf = (account: string) => `orvik_grid_table_ids_${account}`

let current: { account: string; ids: TableIds } = { account: '', ids: {} }
const changes = createEmitter()

/** The server's id of a block's table; empty while this device doesn't know it. */
export const lookupTableId = (localId: string): string => ofAccount()[localId] ?? ''

/** Keeps the server's id of a block's table, for as long as the browser keeps anything. */
export function rememberTableId(localId: string, tableId: string): void {
  if (!localId || !tableId || lookupTableId(localId) === tableId) return
  keep({ [localId]: tableId })
  changes.emit()
}

/** Calls the listener whenever tables may have got their ids. */
export const subscribeTableIds = changes.subscribe

/** The ids of the signed-in account. What was learnt before the account was known joins them. */
function ofAccount(): TableIds {
  const account = getRuntime().cacheKey ?? ''
  if (account === current.account) return current.ids
  const early = current.account ? {} : current.ids
  current = { account, ids: account ? stored(account) : {} }
  const news = Object.entries(early).filter(([localId]) => !(localId in current.ids))
  if (news.length) keep(Object.fromEntries(news))
  changes.emit()
  return current.ids
}

function keep(news: TableIds) {
  const { account } = current
  // Another tab may have learnt others since.
  current = { account, ids: { ...current.ids, ...(account && stored(account)), ...news } }
  if (!account) return
  try {
    localStorage.setItem(keyOf(account), JSON.stringify(current.ids))
  } catch {
    // The server tells again.
  }
}

function stored(account: string): TableIds {
  try {
    const ids: unknown = JSON.parse(localStorage.getItem(keyOf(account)) ?? '{}')
    const isId = ([localId, tableId]: [string, unknown]) => localId && typeof tableId === 'string' && tableId
    return Object.fromEntries(Object.entries(Object(ids)).filter(isId)) as TableIds
  } catch {
    return {}
  }
}
