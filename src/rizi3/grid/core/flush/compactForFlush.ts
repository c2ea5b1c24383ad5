import { getOrAdd } from '../../../../common/getOrAdd.ts'
import { boundAttempt, isAttemptBound, requestToSend } from '../journal/cellWrites.ts'
import { fieldIdsOf, rowIdsOf } from '../journal/remapRequest.ts'
import type { JournalEntry } from '../model/journalEntry.ts'
import type { GridRequest, RequestKind, RequestOf, RowChange } from '../model/request.ts'
import type { Cells } from '../model/row.ts'
import { partialViewWrite } from '../query/viewWrites.ts'

/** One request to the server. */
export interface DispatchUnit {
  request: GridRequest
  /** The journal entries that it settles. */
  covers: readonly string[]
  /** Its place among the others. */
  seq: number
}

/** A unit with what the host reads of it when it takes over requests that may have left. */
interface FrozenUnit extends DispatchUnit {
  /** The row that it changes, "view:" and the id of its view, or nothing for a column. */
  rowId: string
  /** The request has an opId of its own, not that of an entry. */
  minted: boolean
  /** It changes a column or several rows. */
  structural?: true
  fieldId?: string
}

export function describeUnit(unit: DispatchUnit): FrozenUnit {
  const { request, covers } = unit
  const minted = !covers.includes(request.body.opId)
  if (request.kind === 'view/config') return { ...unit, rowId: `view:${request.body.viewId}`, minted }
  if (request.kind.startsWith('field/')) {
    return { ...unit, rowId: '', minted, structural: true, fieldId: fieldIdsOf(request)[0] }
  }
  const rowIds = rowsWritten(request)
  return { ...unit, rowId: rowIds[0], minted, ...(new Set(rowIds).size > 1 && { structural: true }) }
}

type EntryOf<Kind extends RequestKind> = JournalEntry & { readonly request: RequestOf<Kind> }

interface Compacted {
  units: DispatchUnit[]
  /** Entries that need no request at all, such as a row that was made and deleted again. */
  cancelled: string[]
}

/**
 * The fewest requests that do the same as the entries. Each entry is either covered by one request or cancelled. A request
 * that stands for several entries is a new write with an opId of its own. `waiting` are entries that can't be sent yet.
 */
export function compactForFlush(
  entries: readonly JournalEntry[],
  { newOpId, waiting = [] }: { newOpId(): string; waiting?: readonly JournalEntry[] },
): Compacted {
  const inOrder = [...entries].sort((a, b) => a.seq - b.seq)
  const isFieldWrite = (entry: JournalEntry) => entry.request.kind.startsWith('field/')
  const viewWrites = inOrder.filter(entry => isKind(entry, 'view/config'))
  const rowWrites = inOrder.filter(entry => entry.request.kind.startsWith('row/'))

  const fields = compactFields(inOrder.filter(isFieldWrite), viewWrites, newOpId)
  const wide = rowWrites.filter(entry => new Set(rowsWritten(entry.request)).size > 1)
  const borders = [...fields, ...wide, ...waiting.filter(isFieldWrite)].map(each => each.seq)
  const rows = groupBy(
    rowWrites.filter(entry => !wide.includes(entry)),
    // Nothing is merged across a change of columns or a write to several rows.
    entry => `${borders.filter(seq => seq < entry.seq).length} ${rowsWritten(entry.request)[0]}`,
  ).map(group => compactRow(group, newOpId))

  const rowUnits = [...wide.map(each => asItIs(each)), ...rows.flatMap(row => row.units)]
  return {
    units: [...fields, ...compactViews(viewWrites), ...rowUnits].sort((a, b) => a.seq - b.seq),
    cancelled: rows.flatMap(row => row.cancelled),
  }
}

/** Each entry as a request of its own. Where merged ones would wait for each other, these never do. */
export function separateUnits(entries: readonly JournalEntry[]): DispatchUnit[] {
  const attempts = groupBy(entries, entry => boundAttempt(entry)?.body.opId ?? entry.opId)
  return attempts.map(group => asItIs(group[0], group))
}

function asItIs(entry: JournalEntry, covered: readonly JournalEntry[] = [entry]): DispatchUnit {
  return { request: requestToSend(entry), covers: opIdsOf(covered), seq: entry.seq }
}

/**
 * A new column takes its changes along. One that was deleted is made and changed step by step all the same: undo asks the
 * server to bring it back as it was.
 */
function compactFields(
  writes: readonly JournalEntry[],
  viewWrites: readonly JournalEntry[],
  newOpId: () => string,
): DispatchUnit[] {
  const named = new Set(viewWrites.flatMap(entry => fieldIdsOf(entry.request)))
  return groupBy(writes, entry => fieldIdsOf(entry.request)[0]).flatMap(group => {
    const updates = group.filter(entry => isKind(entry, 'field/update'))
    const first = group.find(entry => isKind(entry, 'field/create')) ?? updates[0]
    const mayHaveLeft = group.some(entry => entry.attempts > 0)
    const isPlain = group.every(entry => entry === first || updates.some(each => each === entry))
    if (!isPlain || named.has(fieldIdsOf(group[0].request)[0]) || mayHaveLeft)
      return group.map(entry => asItIs(entry))
    const changes = Object.assign({}, ...updates.map(entry => fieldChanges(entry.request.body)))
    const opId = group.length > 1 ? newOpId() : first.opId
    const body = { ...first.request.body, ...changes, opId }
    return { ...asItIs(first, group), request: { ...first.request, body } as GridRequest }
  })
}

function fieldChanges({ name, required, colConfig }: RequestOf<'field/update'>['body']) {
  return {
    ...(name !== undefined && { name }),
    ...(required !== undefined && { required }),
    ...(colConfig !== undefined && { colConfig }),
  }
}

/** Writes of the same settings of one view become the last of them, unless one between may already have been sent. */
function compactViews(writes: readonly EntryOf<'view/config'>[]): DispatchUnit[] {
  const units: DispatchUnit[] = []
  let open = new Map<string, JournalEntry[]>()
  const close = () => {
    units.push(...[...open.values()].map(group => asItIs(group.at(-1)!, group)))
    open = new Map()
  }
  for (const entry of writes) {
    if (entry.status === 'pending' && !entry.attempts) {
      getOrAdd(open, settingsKey(entry), () => []).push(entry)
    } else {
      close()
      units.push(asItIs(entry))
    }
  }
  close()
  return units
}

function settingsKey({ request }: EntryOf<'view/config'>): string {
  const { viewId, updateMask, columns } = partialViewWrite(request.body)
  const properties = columns?.map(column => Object.keys(column).sort().concat(column.fieldId).join())
  return JSON.stringify([viewId, [...updateMask].sort(), columns === null ? null : properties?.sort()])
}

/** The writes of one row: whatever happened before its deletion is of no interest any more. */
function compactRow(entries: readonly JournalEntry[], newOpId: () => string): Compacted {
  const end = entries.findIndex(entry => isKind(entry, 'row/delete')) + 1
  if (end) {
    const [deletion, next] = entries.slice(end - 1)
    if (next && isKind(next, 'row/create') && !deletion.attempts) {
      // Nobody has missed the row, and others may have written in it: it must not be made anew as it was.
      const rest = compactRow([...entries.slice(0, end - 1), ...entries.slice(end + 1)], newOpId)
      return { ...rest, cancelled: [deletion.opId, next.opId, ...rest.cancelled] }
    }
    const rest = compactRow(entries.slice(end), newOpId)
    const deleted = compactDeletion(entries.slice(0, end))
    return { units: [...deleted.units, ...rest.units], cancelled: [...deleted.cancelled, ...rest.cancelled] }
  }
  const [bound, free] = partition(entries, isAttemptBound)
  const create = free.find(entry => isKind(entry, 'row/create'))
  const updates = free.filter(entry => isKind(entry, 'row/update-cells'))
  const moves = free.filter(entry => isKind(entry, 'row/reorder'))
  const units = separateUnits(bound)
  if (create && !create.attempts) units.push(createWith(create, updates, newOpId))
  else {
    if (create) units.push(asItIs(create))
    if (updates.length) units.push(mergeUpdates(updates, newOpId))
  }
  if (moves.length) units.push(asItIs(moves.at(-1)!, moves))
  return { units, cancelled: [] }
}

function compactDeletion(entries: readonly JournalEntry[]): Compacted {
  const create = entries.find(entry => isKind(entry, 'row/create'))
  const deletion = entries.at(-1)!
  if (!create) return { units: [{ ...asItIs(deletion, entries), seq: entries[0].seq }], cancelled: [] }
  if (!create.attempts) return { units: [], cancelled: opIdsOf(entries) }
  return {
    units: [asItIs(create), asItIs(deletion)],
    cancelled: opIdsOf(entries.filter(entry => entry !== create && entry !== deletion)),
  }
}

function createWith(
  create: EntryOf<'row/create'>,
  updates: readonly EntryOf<'row/update-cells'>[],
  newOpId: () => string,
): DispatchUnit {
  if (!updates.length) return asItIs(create)
  const data = { ...create.request.body.data, ...latestValues(updates) }
  const request: GridRequest = { kind: 'row/create', body: { ...create.request.body, data, opId: newOpId() } }
  return { ...asItIs(create, [create, ...updates]), request }
}

function mergeUpdates(updates: readonly EntryOf<'row/update-cells'>[], newOpId: () => string): DispatchUnit {
  const [first] = updates
  const isWhole = updates.length === 1 && !first.supersededCells?.length
  if (isWhole) return asItIs(first)
  const changes: RowChange[] = [{ rowId: first.request.body.changes[0].rowId, values: latestValues(updates) }]
  const request: GridRequest = { ...first.request, body: { ...first.request.body, changes, opId: newOpId() } }
  return { ...asItIs(first, updates), request }
}

function latestValues(updates: readonly EntryOf<'row/update-cells'>[]): Cells {
  const changes = updates.flatMap(
    entry => (requestToSend(entry) as RequestOf<'row/update-cells'>).body.changes,
  )
  return Object.assign({}, ...changes.map(change => change.values))
}

/** The rows that a request changes, without the neighbours that it only names. */
function rowsWritten(request: GridRequest): string[] {
  return request.kind === 'row/reorder' ? [request.body.rowId] : rowIdsOf(request)
}

function isKind<Kind extends RequestKind>(entry: JournalEntry, kind: Kind): entry is EntryOf<Kind> {
  return entry.request.kind === kind
}

function opIdsOf(entries: readonly JournalEntry[]): string[] {
  return entries.map(entry => entry.opId)
}

function groupBy<Item>(items: readonly Item[], keyOf: (item: Item) => string): Item[][] {
  const groups = new Map<string, Item[]>()
  for (const item of items) getOrAdd(groups, keyOf(item), () => []).push(item)
  return [...groups.values()]
}

function partition<Item>(items: readonly Item[], test: (item: Item) => boolean): [Item[], Item[]] {
  return [items.filter(test), items.filter(item => !test(item))]
}
