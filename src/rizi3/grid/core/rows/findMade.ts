import { type DispatchOf, ledgerKey } from '../flush/dispatchLedger.ts'
import { idsOfMade } from '../journal/renames.ts'
import type { JournalEntry } from '../model/journalEntry.ts'
import type { RequestOf } from '../model/request.ts'
import type { Cells } from '../model/row.ts'
import { compareRows } from '../model/sortKeys.ts'
import type { TableContents } from '../storage/persistence.ts'

/**
 * The server's id of a row or column that it made for us without ever saying which one it is: its answer was lost, and it
 * repeats only that it succeeded. So it is a new one that looks like ours. Undefined when there is none.
 */
export function findMade(contents: TableContents, { opId, request, patch }: JournalEntry) {
  const sent = [...contents.commands].flatMap(([key, value]) =>
    key.startsWith(ledgerKey('data', '')) ? (value as DispatchOf<'data'>) : [],
  )
  const record = sent.find(each => each.covers.includes(opId))
  const { kind, body } = record?.unit.request ?? request
  if (kind === 'field/create') return findField(contents, body, record?.fieldsBefore ?? [])
  // The server puts new rows to the end.
  const lastBefore = (patch?.kind === 'insertRow' && patch.record.sortKey) || ''
  return kind === 'row/create' ? findRow(contents, body, lastBefore) : undefined
}

function findField(
  { meta, commands }: TableContents,
  { fieldId, name, uidt }: RequestOf<'field/create'>['body'],
  fieldsBefore: readonly string[],
): string | undefined {
  const fields = meta?.fields ?? []
  if (fields.some(field => field.fieldId === fieldId)) return fieldId
  const others = new Set([...fieldsBefore, ...idsOfMade(commands, 'field')])
  return fields.find(each => each.name === name && each.uidt === uidt && !others.has(each.fieldId))?.fieldId
}

function findRow(
  { rows, commands }: TableContents,
  { rowId, data }: RequestOf<'row/create'>['body'],
  lastBefore: string,
): string | undefined {
  if (rows.has(rowId)) return rowId
  const others = idsOfMade(commands, 'row')
  const isLikeOurs = (cells: Cells) =>
    Object.entries(data).every(
      ([fieldId, value]) => JSON.stringify(cells[fieldId] ?? null) === JSON.stringify(value ?? null),
    )
  return [...rows.values()]
    .filter(row => !row.deleted && !others.has(row.rowId) && (row.sortKey ?? '') >= lastBefore)
    .filter(row => isLikeOurs(row.data))
    .sort(compareRows)[0]?.rowId
}
