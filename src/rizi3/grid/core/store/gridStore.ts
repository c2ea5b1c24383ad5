import { createEmitter } from '../../../../common/createEmitter.ts'
import { isEqualJson } from '../../../../common/isEqualJson.ts'
import type { GridField } from '../model/field.ts'
import type { StorePatch } from '../model/patch.ts'
import type { GridRecord } from '../model/row.ts'
import type { ViewQuery } from '../model/view.ts'
import type { GridErrorReport } from '../runtime.ts'
import type { TableState } from './applyPatch.ts'
import { createLayeredTable } from './layeredTable.ts'
import type { PendingPatch } from './optimisticLog.ts'
import { findRow } from './rowList.ts'
import { createShownRows, type TextOf } from './shownRows.ts'

/** What readers see of a table. The same object until something changes. */
export interface GridSnapshot extends TableState {
  /** The rows shown, narrowed and ordered by the view's query. */
  readonly records: readonly GridRecord[]
  /** Every row. */
  readonly allRecords: readonly GridRecord[]
  /** Every field in column order, hidden ones too; only in the snapshot of a view. */
  readonly allFields?: readonly GridField[]
  /** The cells that a pending edit writes, by `cellKey`. */
  readonly pendingCells: ReadonlySet<string>
}

interface GridStoreOptions {
  textOf?: TextOf
  onError?(report: GridErrorReport): void
}

export type GridStore = ReturnType<typeof createGridStore>

function cellKey(rowId: string, fieldId: string): string {
  return `${rowId}\n${fieldId}`
}

const NO_CELLS: ReadonlySet<string> = new Set()

/** One table as people see it, with every edit shown at once. Tells its readers after each change. */
export function createGridStore(tableId: string, options: GridStoreOptions = {}) {
  const table = createLayeredTable(tableId)
  const changes = createEmitter()
  const shownRows = createShownRows(options.textOf)
  /** The server's ids of rows and fields that were made here, by the ids that they had before. */
  const renamed = new Map<string, string>()
  let query: ViewQuery | null = null
  let current: GridSnapshot | null = null
  /** How many batches are at work, and whether readers have something to hear from them. */
  let batches = 0
  let isUntold = false

  function changed() {
    current = null
    isUntold = batches > 0
    if (!isUntold) changes.emit()
  }

  function snapshot(): GridSnapshot {
    if (current) return current
    const state = table.read()
    let cells: ReadonlySet<string> | undefined
    current = {
      ...state,
      records: shownRows(state.records, state.fields, query),
      allRecords: state.records,
      // Made when somebody asks: after a large paste it costs more than all the rest.
      get pendingCells() {
        cells ??= cellsOf(table.livePatches())
        return cells
      },
    }
    return current
  }

  function setBase(patch: StorePatch): void {
    if (table.changeBase([patch])) changed()
  }

  return {
    snapshot,
    subscribe: changes.subscribe,
    /** Tells readers once of everything that `work` changes, so that a large paste isn't painted row by row. */
    async together<Result>(work: () => Promise<Result>): Promise<Result> {
      batches++
      try {
        return await work()
      } finally {
        batches--
        if (isUntold && !batches) {
          isUntold = false
          changes.emit()
        }
      }
    },
    getViewConfig: (): ViewQuery | null => query,
    setViewConfig(next: ViewQuery | null): void {
      if (isEqualJson(query, next)) return
      query = next
      changed()
    },
    /** Changes the state that server and cache agree on. */
    setBase,
    /** The same, for what others changed. */
    applyRemote: setBase,
    /** Shows an edit at once. Its number settles it later. */
    optimistic(step: string, patch: StorePatch): number {
      const seq = table.push(step, patch)
      changed()
      return seq
    },
    /** The server has accepted an edit: it, or what the server made of it, stays. */
    confirm(seq: number, replacement?: StorePatch): void {
      if (table.confirm(seq, replacement)) changed()
    },
    /**
     * The durable rows have changed: `patches` bring them, `seqs` are the edits that they hold by now, `replacements` cut
     * other edits down to what is still unsent.
     */
    acknowledgeCells(
      patches: readonly StorePatch[],
      seqs: readonly number[],
      replacements: ReadonlyMap<number, StorePatch | null> = new Map(),
    ): void {
      table.changeBase(patches)
      table.replace(replacements)
      table.acknowledge(seqs)
      changed()
    },
    replacePendingCells(replacements: ReadonlyMap<number, StorePatch | null>): void {
      if (!replacements.size) return
      table.replace(replacements)
      changed()
    },
    /** An edit won't reach the server: what it showed disappears. */
    fail(seq: number, report?: GridErrorReport): void {
      const isRemoved = table.remove(seq)
      if (report) options.onError?.(report)
      if (isRemoved) changed()
    },
    /** Drops the edits of deleted rows that were made before `limit`; gives their number. */
    dropRowOps(rowIds: readonly string[], limit: number): number {
      const rows = new Set(rowIds.filter(Boolean))
      const dropped = table.pending().filter(entry => entry.seq < limit && rows.has(editedRow(entry)))
      for (const { seq } of dropped) table.remove(seq)
      if (dropped.length) changed()
      return dropped.length
    },
    /** The server has named a row that was made here. */
    renameRow(from: string, to: string): void {
      if (from === to) return
      renamed.set(from, to)
      table.renameRow(from, to)
      changed()
    },
    /** The server has named a field that was made here. */
    renameField(from: string, to: string, field?: GridField): void {
      if (from === to) return
      renamed.set(from, to)
      table.renameField(from, to, field)
      changed()
    },
    /** The id that a row or field has now. Whoever remembers one for longer than a moment asks here. */
    currentId(id: string): string {
      let current = id
      while (renamed.has(current)) current = renamed.get(current)!
      return current
    },
    pendingCount: (): number => table.pending().length,
    isCellPending: (rowId: string, fieldId: string): boolean =>
      snapshot().pendingCells.has(cellKey(rowId, fieldId)),
    /** A row that is shown. */
    getRecord(rowId: string): GridRecord | undefined {
      const { records } = snapshot()
      return records[findRow(records, rowId)]
    },
    getField: (fieldId: string): GridField | undefined =>
      snapshot().fields.find(field => field.fieldId === fieldId),
    /** Back to an empty table. */
    reset(nextTableId?: string): void {
      table.reset(nextTableId)
      changed()
    },
  }
}

function cellsOf(patches: readonly StorePatch[]): ReadonlySet<string> {
  const cells = patches.flatMap(patch =>
    patch.kind === 'setCells' ? Object.keys(patch.values).map(fieldId => cellKey(patch.rowId, fieldId)) : [],
  )
  return cells.length ? new Set(cells) : NO_CELLS
}

function editedRow({ patch }: PendingPatch): string {
  if (patch.kind === 'insertRow') return patch.record.rowId
  return patch.kind === 'setCells' || patch.kind === 'moveRow' ? patch.rowId : ''
}
