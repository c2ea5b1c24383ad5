import { createEmitter } from '../../../../common/createEmitter.ts'

/** The tables whose writes the host has stopped, by their server ids. All editors of the page share them. */
let suspended: ReadonlySet<string> = new Set()
const changes = createEmitter()

export const isTableSuspended = (tableId: string): boolean => suspended.has(tableId)

/** Calls the listener whenever other tables are suspended, until the returned function is called. */
export const subscribeLifecycle = changes.subscribe

export const suspendedTables = (): ReadonlySet<string> => suspended

export function setSuspendedTables(tableIds: Iterable<string>): void {
  suspended = new Set(tableIds)
  changes.emit()
}
