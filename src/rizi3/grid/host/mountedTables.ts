import { lookupTableId } from '../core/index.ts'
import type { GridInEvent } from './gridCommands.ts'
import { type GridCommandListener, type GridPayload, onGridCommand } from './gridEvents.ts'

/** What the registry needs of a table: the id that the page knows it by, and the server's where it differs. */
export interface MountedTable {
  tableId: string
  wireTableId?(): string | undefined
}

const mounted = new Set<MountedTable>()
const warned = new Set<string>()

const addressesOf = ({ tableId, wireTableId }: MountedTable) => [
  tableId,
  wireTableId?.() || lookupTableId(tableId),
]
const isNamed = (table: MountedTable, address: string) => addressesOf(table).includes(address)

/** The tables that the page shows now. */
export const mountedTableRegistry = {
  register(table: MountedTable): () => void {
    mounted.add(table)
    return () => void mounted.delete(table)
  },
  count: (): number => new Set([...mounted].map(table => table.tableId)).size,
  /** Two blocks may show the same table, each with a handle of its own. */
  isMounted: ({ tableId }: MountedTable): boolean => [...mounted].some(table => table.tableId === tableId),
  find: (address: string): MountedTable | undefined => [...mounted].find(table => isNamed(table, address)),
}

/** Logs a warning once for each key. */
export function warnKeyed(key: string, text: string, payload?: unknown): void {
  if (warned.has(key)) return
  warned.add(key)
  console.warn(text, payload)
}

/** Lets a command through only to the table that it names. Nobody guesses a table: that would write into the wrong one. */
export function requireTableAddress(
  table: MountedTable,
  name: GridInEvent,
  handler: GridCommandListener,
): GridCommandListener {
  return payload => {
    const address = addressIn(payload)
    if (!address) {
      return warnKeyed(
        `ambiguous:${name}`,
        `[grid] ${name} 被拒绝：载荷缺 tableId（表级命令必填，见对接文档「寻址与归属」）。\n当前挂载 ${mountedTableRegistry.count()} 张表。我们不替你们选一张 —— 选错就是往另一张表里写数据，而且完全静默。`,
        payload,
      )
    }
    if (isNamed(table, address)) {
      if (mountedTableRegistry.isMounted(table)) handler(payload)
    } else if (!mountedTableRegistry.find(address)) {
      warnKeyed(`unknown:${name}:${address}`, `[grid] ${name} 被忽略：tableId=${address} 未挂载。`, payload)
    }
  }
}

/** Lets the host's commands reach a mounted table, until the returned function is called. */
export function bindTableCommands(
  table: MountedTable,
  commands: Partial<Record<GridInEvent, GridCommandListener>>,
): () => void {
  const endings = Object.entries(commands).map(([command, listener]) => {
    const name = command as GridInEvent
    return onGridCommand(name, requireTableAddress(table, name, listener))
  })
  return () => {
    for (const end of endings) end()
  }
}

function addressIn({ tableId }: GridPayload): string {
  return typeof tableId === 'string' ? tableId : ''
}
