import type { ViewQuery } from '../core/index.ts'
import { GRID_IN_EVENTS, type GridInEvent } from './gridCommands.ts'
import type { GridPayload } from './gridEvents.ts'
import { bindTableCommands, type MountedTable, mountedTableRegistry } from './mountedTables.ts'
import { readFilter, readGroups, readSorts } from './readViewQuery.ts'

/** The view that a mounted table shows, as the host's commands change it. */
interface ViewConfigTarget extends MountedTable {
  current(): ViewQuery
  apply(query: ViewQuery): void
  isReadonly(): boolean
}

const CHANGES: Partial<Record<GridInEvent, (payload: GridPayload) => ViewQuery>> = {
  [GRID_IN_EVENTS.filterChange]: ({ value }) => ({ filter: readFilter(value) }),
  [GRID_IN_EVENTS.sortChange]: ({ value }) => ({ sorts: readSorts(value) }),
  [GRID_IN_EVENTS.groupChange]: ({ value }) => ({ groups: readGroups(value) }),
}

/** Lets the host filter, sort and group a mounted table, until the returned function is called. */
export function bindViewConfigCommands(target: ViewConfigTarget): () => void {
  const end = mountedTableRegistry.register(target)
  const commands = Object.entries(CHANGES).map(([name, read]) => [
    name,
    (payload: GridPayload) => {
      if (target.isReadonly()) return console.warn(`[grid] 只读态忽略 ${name}`, payload)
      const change = read(payload)
      if (Object.values(change).includes(undefined)) return console.warn(`[grid] ${name} 载荷无效`, payload)
      target.apply({ ...target.current(), ...change })
    },
  ])
  const unbind = bindTableCommands(target, Object.fromEntries(commands))
  return () => {
    unbind()
    end()
  }
}
