import type { GridRecord } from '../../core/index.ts'

export type RecordListChange =
  | { kind: 'reset' }
  /** The records that now stand at these places. */
  | { kind: 'update'; records: GridRecord[]; indices: number[] }
  /** Places in the old list, ascending. */
  | { kind: 'remove'; indices: number[] }
  /** Neighbours; `index` is the first one's place in the new list. */
  | { kind: 'insert'; records: GridRecord[]; index: number }

/** The widget builds changed rows anew one by one. Beyond this many, a new list is faster. */
const MOST_UPDATES = 100

/** The least that turns one list of records into another. Records that didn't change are the same objects in both. */
export function diffRecordLists(
  previous: readonly GridRecord[],
  next: readonly GridRecord[],
): RecordListChange[] {
  if (previous === next || (!previous.length && !next.length)) return []
  if (!previous.length || !next.length) return [{ kind: 'reset' }]
  if (previous.length === next.length) return updates(next, (record, place) => record !== previous[place])

  const places = new Map(previous.map((record, place) => [record.rowId, place]))
  const isNext = new Set(next.map(record => record.rowId))
  const removed = previous.flatMap((record, place) => (isNext.has(record.rowId) ? [] : place))
  const inserted: number[] = []
  let last = -1
  for (const [index, { rowId }] of next.entries()) {
    const place = places.get(rowId)
    if (place === undefined) inserted.push(index)
    else if (place < last) return [{ kind: 'reset' }]
    else last = place
  }
  const isBlock = inserted.every((index, place) => index === inserted[0] + place)
  if (!isBlock || (inserted.length && removed.length)) return [{ kind: 'reset' }]
  return [
    ...(removed.length ? [{ kind: 'remove' as const, indices: removed }] : []),
    ...(inserted.length
      ? [{ kind: 'insert' as const, records: inserted.map(index => next[index]), index: inserted[0] }]
      : []),
    ...updates(next, record => {
      const place = places.get(record.rowId)
      return place !== undefined && previous[place] !== record
    }),
  ]
}

function updates(
  next: readonly GridRecord[],
  isChanged: (record: GridRecord, place: number) => boolean,
): RecordListChange[] {
  const indices = next.flatMap((record, place) => (isChanged(record, place) ? place : []))
  if (indices.length > MOST_UPDATES) return [{ kind: 'reset' }]
  return indices.length ? [{ kind: 'update', indices, records: indices.map(index => next[index]) }] : []
}
