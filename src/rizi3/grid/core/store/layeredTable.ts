import type { GridField } from '../model/field.ts'
import type { StorePatch } from '../model/patch.ts'
import { applyStorePatch, applyStorePatches, type TableState, withCells } from './applyPatch.ts'
import { createOptimisticLog, type PendingPatch } from './optimisticLog.ts'
import { remapPatchFieldId, remapPatchRowId } from './remapPatch.ts'
import { findRow, RowList } from './rowList.ts'

type CellPatch = Extract<StorePatch, { kind: 'setCells' }>

/**
 * A table in two layers: the state that server and cache agree on, and over it the edits that are still on their way.
 * An older edit never hides a value that the server has confirmed after it. Reading costs as much as has changed.
 */
export function createLayeredTable(tableId: string) {
  const log = createOptimisticLog()
  /** By row and field the newest edit that the server has confirmed; older pending ones count no more. */
  const stamps = new Map<string, Map<string, number>>()
  let base: TableState = { tableId, fields: [], records: [] }
  /** Both layers together, as they were last read. */
  let table = base
  /** The rows whose cells have changed since; null when more than that has. */
  let behind: Set<string> | null = new Set()

  function changeBase(patches: readonly StorePatch[]): boolean {
    const before = base
    // Equal rows keep the record that people see, so that nothing is painted again for a confirmation.
    base = applyStorePatches(base, patches, table)
    if (base === before) return false
    if (base.records === before.records && base.fields === before.fields) {
      // Only its name or state has changed.
      table = { ...base, records: table.records, fields: table.fields }
      return true
    }
    const rows = base.fields === before.fields ? rowsChanged(before, base) : null
    if (rows) for (const rowId of rows) behind?.add(rowId)
    else behind = null
    return true
  }

  function noteEdit(patch: StorePatch) {
    if (patch.kind === 'setCells') behind?.add(patch.rowId)
    else behind = null
  }

  function remove(seq: number): boolean {
    const entry = log.get(seq)
    if (!entry) return false
    log.fail(seq)
    noteEdit(entry.patch)
    // Only pending edits are compared with stamps, and later ones are always newer.
    if (!log.size()) stamps.clear()
    return true
  }

  function stamp(patch: StorePatch, seq: number) {
    if (patch.kind !== 'setCells' || !log.size()) return
    const confirmed = stamps.get(patch.rowId) ?? new Map<string, number>()
    stamps.set(patch.rowId, confirmed)
    for (const fieldId of Object.keys(patch.values)) {
      confirmed.set(fieldId, Math.max(confirmed.get(fieldId) ?? 0, seq))
    }
    noteEdit(patch)
  }

  /** Without the values that a newer confirmed write of the cell replaced; null when nothing is left. */
  function withoutStale(patch: StorePatch, seq: number): StorePatch | null {
    const confirmed = patch.kind === 'setCells' && stamps.get(patch.rowId)
    if (!confirmed) return patch
    const cells = Object.entries(patch.values)
    const fresh = cells.filter(([fieldId]) => (confirmed.get(fieldId) ?? 0) < seq)
    if (fresh.length === cells.length) return patch
    return fresh.length ? { ...patch, values: Object.fromEntries(fresh) } : null
  }

  function livePatches(): StorePatch[] {
    return log.list().flatMap(({ patch, seq }) => withoutStale(patch, seq) ?? [])
  }

  /** The table with only the rows done again that are behind; null when that isn't enough. */
  function refreshRows(): TableState | null {
    const patches = behind && livePatches()
    if (!behind || !patches?.every(patch => patch.kind === 'setCells')) return null
    const edits = new Map([...behind].map(rowId => [rowId, [] as CellPatch[]]))
    for (const patch of patches) edits.get(patch.rowId)?.push(patch)
    const rows = new RowList(table.records)
    for (const [rowId, own] of edits) {
      const record = base.records[findRow(base.records, rowId)]
      if (record) rows.replace(rowId, own.reduce(withCells, record))
    }
    return { ...base, records: rows.done() }
  }

  return {
    read(): TableState {
      if (behind?.size === 0) return table
      if (!log.size()) table = base
      else table = refreshRows() ?? applyStorePatches(base, livePatches(), table)
      behind = new Set()
      return table
    },
    pending: (): PendingPatch[] => log.list(),
    livePatches,
    /** False when nothing changed. */
    changeBase,
    push(step: string, patch: StorePatch): number {
      const seq = log.push(step, patch)
      // The newest edit lies on top, so nothing below it has to be done again.
      if (behind?.size === 0) table = applyStorePatch(table, patch)
      else noteEdit(patch)
      return seq
    },
    /** Moves an edit, or what the server made of it, into the base. False when it isn't pending any more. */
    confirm(seq: number, replacement?: StorePatch): boolean {
      const entry = log.get(seq)
      if (!entry) return false
      const patch = withoutStale(replacement ?? entry.patch, seq)
      if (patch) {
        changeBase([patch])
        stamp(patch, seq)
      }
      return remove(seq)
    },
    /** Removes edits whose values the base holds by now, and whatever older edits of the same cells showed. */
    acknowledge(seqs: readonly number[]): void {
      for (const seq of seqs) {
        const entry = log.get(seq)
        if (entry) stamp(entry.patch, seq)
      }
      seqs.forEach(remove)
    },
    /** False when the edit isn't pending any more. */
    remove,
    /** Puts other patches in the place of pending ones; null removes the edit. */
    replace(replacements: ReadonlyMap<number, StorePatch | null>): void {
      for (const [seq, patch] of replacements) if (!patch) remove(seq)
      log.rewrite((before, seq) => {
        const patch = replacements.get(seq)
        if (!patch) return before
        noteEdit(before)
        noteEdit(patch)
        return patch
      })
    },
    renameRow(from: string, to: string): void {
      // A deleted row that was brought back may be here under its new id before its old one has gone.
      const isHere = findRow(base.records, to) >= 0
      changeBase([isHere ? { kind: 'removeRows', rowIds: [from] } : { kind: 'replaceRowId', from, to }])
      log.rewrite(patch => remapPatchRowId(patch, from, to))
      renameKey(stamps, from, to)
      behind = null
    },
    renameField(from: string, to: string, field?: GridField): void {
      changeBase([{ kind: 'replaceFieldId', from, to, field }])
      log.rewrite(patch => remapPatchFieldId(patch, from, to))
      for (const confirmed of stamps.values()) renameKey(confirmed, from, to)
      behind = null
    },
    reset(nextTableId = base.tableId): void {
      base = { tableId: nextTableId, fields: [], records: [] }
      log.clear()
      stamps.clear()
      behind = null
    },
  }
}

/** The rows whose content differs; null when rows came, went or moved. */
function rowsChanged({ records: before }: TableState, { records: after }: TableState): string[] | null {
  if (before.length !== after.length) return null
  const changed: string[] = []
  for (let place = 0; place < after.length; place++) {
    if (after[place] === before[place]) continue
    if (after[place].rowId !== before[place].rowId) return null
    changed.push(after[place].rowId)
  }
  return changed
}

function renameKey<Value>(map: Map<string, Value>, from: string, to: string): void {
  const value = map.get(from)
  if (value === undefined) return
  map.delete(from)
  map.set(to, value)
}
