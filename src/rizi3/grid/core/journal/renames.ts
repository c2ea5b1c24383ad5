import { MAX_OPERATION_AGE_MS } from '../model/contract.ts'
import type { JournalEntry } from '../model/journalEntry.ts'
import type { StorePatch } from '../model/patch.ts'
import type { GridRequest } from '../model/request.ts'
import type { TableContents } from '../storage/persistence.ts'
import { remapPatchFieldId, remapPatchRowId } from '../store/remapPatch.ts'
import { blocked } from './blocked.ts'
import { rekeyed } from './rekey.ts'
import { fieldIdsOf, remapRequestFieldId, remapRequestRowId, rowIdsOf } from './remapRequest.ts'

/** The server named something itself that was made here. */
interface Rename {
  to: string
  at: number
}

const keyOf = (what: 'row' | 'field', id: string) => `renamed-${what}:${id}`

/** What to remember, so that writes which still come with the old id, also from other tabs, find their target. */
export function rememberRename(what: 'row' | 'field', from: string, to: string, at: number) {
  return new Map<string, unknown>([[keyOf(what, from), { to, at } satisfies Rename]])
}

/** The server's ids of the rows or columns that were made on this device. */
export function idsOfMade(commands: ReadonlyMap<string, unknown>, what: 'row' | 'field'): Set<string> {
  const renames = [...commands].filter(([key]) => key.startsWith(keyOf(what, '')))
  return new Set(renames.map(([, value]) => (value as Rename).to))
}

/** The names that nobody can use any more, as changes of the commands. */
export function forgottenRenames(
  commands: ReadonlyMap<string, unknown>,
  now: number,
): Map<string, undefined> {
  const old = [...commands].filter(
    ([key, value]) => key.startsWith('renamed-') && (value as Rename).at < now - MAX_OPERATION_AGE_MS,
  )
  return new Map(old.map(([key]) => [key, undefined]))
}

/** The id by which the server knows a row or field. A row that was deleted and brought back may have had several. */
export function currentId(
  contents: Pick<TableContents, 'commands' | 'rows'>,
  what: 'row' | 'field',
  id: string,
): string {
  // Somebody else brought back the same deleted row, and kept its id.
  const row = what === 'row' ? contents.rows.get(id) : undefined
  const renamed = contents.commands.get(keyOf(what, id)) as Rename | undefined
  return (row && !row.deleted) || !renamed ? id : currentId(contents, what, renamed.to)
}

/** Whether the server has made the row or column of this write long ago. */
export function isMadeAlready(
  { request }: JournalEntry,
  contents: Pick<TableContents, 'commands' | 'rows'>,
): boolean {
  const { kind, body } = request
  if (kind === 'row/create') return currentId(contents, 'row', body.rowId) !== body.rowId
  return kind === 'field/create' && currentId(contents, 'field', body.fieldId) !== body.fieldId
}

/** A write with the ids that the server knows. */
export function followRenames<Write extends { request: GridRequest; patch: StorePatch | null }>(
  write: Write,
  contents: Pick<TableContents, 'commands' | 'rows'>,
): Write {
  let { request, patch } = write
  for (const from of new Set(rowIdsOf(request))) {
    const to = currentId(contents, 'row', from)
    if (to === from) continue
    request = remapRequestRowId(request, from, to)
    patch = patch && remapPatchRowId(patch, from, to)
  }
  for (const from of new Set(fieldIdsOf(request))) {
    const to = currentId(contents, 'field', from)
    if (to === from) continue
    request = remapRequestFieldId(request, from, to)
    patch = patch && remapPatchFieldId(patch, from, to)
  }
  return request === write.request ? write : { ...write, request, patch }
}

/** The entry with a row's server id wherever it names the row. An attempt that may have been sent stays as it was. */
export function renameRowIn(entry: JournalEntry, from: string, to: string): JournalEntry {
  const request = remapRequestRowId(entry.request, from, to)
  const patch = entry.patch && remapPatchRowId(entry.patch, from, to)
  const isNamed = entry.supersededCells?.some(cell => cell.rowId === from)
  if (request === entry.request && patch === entry.patch && !isNamed) return entry
  const supersededCells = entry.supersededCells?.map(cell =>
    cell.rowId === from ? { ...cell, rowId: to } : cell,
  )
  return { ...entry, request, patch, ...(supersededCells && { supersededCells }) }
}

/** The entry with a field's server id wherever it names the field. */
export function renameFieldIn(
  entry: JournalEntry,
  from: string,
  to: string,
  { newOpId, preserveRecovery }: { newOpId(): string; preserveRecovery: boolean },
): JournalEntry {
  const request = remapRequestFieldId(entry.request, from, to)
  const patch = entry.patch && remapPatchFieldId(entry.patch, from, to)
  if (request === entry.request && patch === entry.patch) return entry
  const renamed: JournalEntry = {
    ...entry,
    request,
    patch,
    ...(entry.supersededCells && {
      supersededCells: entry.supersededCells.map(cell =>
        cell.fieldId === from ? { ...cell, fieldId: to } : cell,
      ),
    }),
  }
  if (request.kind !== 'view/config' || entry.view) return renamed
  // The server may know this write with the old id, so with the new one it is another write.
  if (!preserveRecovery) return rekeyed(renamed, newOpId())
  if (entry.status !== 'pending' || entry.attempts) return blocked(entry, 'RECOVERY_REMAP_IN_FLIGHT')
  const receiptIds = [...new Set([...(entry.receiptIds ?? []), entry.opId])]
  return { ...rekeyed(renamed, newOpId()), receiptIds }
}

export function renameTableIn(entry: JournalEntry, from: string, to: string): JournalEntry {
  const { body } = entry.request
  if (!('tableId' in body) || body.tableId !== from) return entry
  return { ...entry, request: { ...entry.request, body: { ...body, tableId: to } } as GridRequest }
}
