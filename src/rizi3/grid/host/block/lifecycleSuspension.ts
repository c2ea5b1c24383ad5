/** The tables whose writes the host has stopped, by their server ids. All editors of the page share them. */
let suspended: ReadonlySet<string> = new Set()
const listeners = new Set<() => void>()

export const isTableSuspended = (tableId: string): boolean => suspended.has(tableId)

/** Calls the listener whenever other tables are suspended, until the returned function is called. */
export function subscribeLifecycle(listener: () => void): () => void {
  listeners.add(listener)
  return () => void listeners.delete(listener)
}

export const suspendedTables = (): ReadonlySet<string> => suspended

export function setSuspendedTables(tableIds: Iterable<string>): void {
  suspended = new Set(tableIds)
  for (const listener of [...listeners]) listener()
}
