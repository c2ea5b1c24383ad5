import { describeGridSchema } from '../core/index.ts'
import type { GridTableHandle } from '../ui/runtimeHooks.ts'
import { bindFieldCommands } from './fieldCommands.ts'
import { GRID_OUT_EVENTS } from './gridCommands.ts'
import { emitGridEvent } from './gridEvents.ts'
import { mountedTableRegistry } from './mountedTables.ts'
import { bindQueueCommands } from './offlineQueue.ts'
import { bindRowCommands } from './rowCommands.ts'

/** Lets the host reach a mounted table, and tells it so. */
export function bindTable(handle: GridTableHandle): () => void {
  const endings = [
    mountedTableRegistry.register(handle),
    bindQueueCommands(handle),
    bindFieldCommands(handle),
    bindRowCommands(handle),
  ]
  emitGridEvent(GRID_OUT_EVENTS.schema, { ...describeGridSchema(), tableId: handle.tableId })
  return () => {
    for (const end of endings) end()
  }
}
