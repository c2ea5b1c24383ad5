import { expect, test } from 'vitest'
import type { NewWrite } from '../journal/opJournal.ts'
import { maySend, sendableEntries } from '../journal/order.ts'
import type { JournalEntry } from '../model/journalEntry.ts'
import type { RequestOf } from '../model/request.ts'
import {
  cells,
  created,
  deleted,
  madeField,
  moved,
  removedField,
  renamedField,
  sorted,
} from '../testing/writesForTests.ts'
import { compactForFlush } from './compactForFlush.ts'

const entries = (
  writes: readonly NewWrite[],
  changes: Record<string, Partial<JournalEntry>>,
): JournalEntry[] =>
  writes.map((write, place) => ({
    ...write,
    seq: place + 1,
    tableId: 't',
    status: 'pending',
    attempts: 0,
    clientId: 'c',
    createdAt: 0,
    ...changes[write.opId],
  }))

/** A unit as "kind opId: covered", with what it writes. */
function summary({ request, covers }: ReturnType<typeof compactForFlush>['units'][number]): string {
  const { kind, body } = request
  const content =
    kind === 'row/create'
      ? body.data
      : kind === 'row/update-cells'
        ? body.changes.map(each => each.values)
        : ''
  return `${kind} ${body.opId}: ${covers.join()} ${content && JSON.stringify(content)}`.trim()
}

const attempted = { attempts: 1 }

test.each<[string, NewWrite[], Record<string, Partial<JournalEntry>>, string[], string[]]>([
  [
    'a row that was made and deleted again is never sent',
    [created('a', 'r'), cells('b', 'r', { x: 1 }), cells('c', 'r', { x: 2 }), deleted('d', 'r')],
    {},
    [],
    ['a', 'b', 'c', 'd'],
  ],
  [
    'a creation that may have arrived is repeated before the deletion',
    [created('a', 'r'), cells('b', 'r', { x: 1 }), deleted('d', 'r')],
    { a: attempted },
    ['row/create a: a {}', 'row/delete d: d'],
    ['b'],
  ],
  [
    'a new row takes its first edits along',
    [created('a', 'r', { x: 1 }), cells('b', 'r', { x: 2 }), cells('c', 'r', { y: 3 })],
    {},
    ['row/create new: a,b,c {"x":2,"y":3}'],
    [],
  ],
  [
    'edits of one row become one request, without cells that were replaced',
    [cells('a', 'r', { x: 1, y: 1 }), cells('b', 'r2', { x: 1 }), cells('c', 'r', { x: 2 })],
    { a: { supersededCells: [{ rowId: 'r', fieldId: 'x' }] } },
    ['row/update-cells new: a,c [{"y":1,"x":2}]', 'row/update-cells b: b [{"x":1}]'],
    [],
  ],
  [
    'an edit that may have arrived is repeated as it was',
    [cells('a', 'r', { x: 1 }), cells('b', 'r', { x: 2 })],
    { a: { cellAttempt: cells('a', 'r', { x: 1 }).request as never } },
    ['row/update-cells a: a [{"x":1}]', 'row/update-cells b: b [{"x":2}]'],
    [],
  ],
  [
    'a row that was deleted and brought back at once is left alone',
    [cells('a', 'r', { x: 2 }), deleted('b', 'r'), created('c', 'r', { x: 2, y: 1 })],
    {},
    ['row/update-cells a: a [{"x":2}]'],
    ['b', 'c'],
  ],
  [
    'a row whose deletion may have arrived is made again with what was typed before',
    [cells('a', 'r', { x: 2 }), deleted('b', 'r'), created('c', 'r', { x: 2 })],
    { b: attempted },
    ['row/delete b: a,b', 'row/create c: c {"x":2}'],
    [],
  ],
  ['only the last place of a row counts', [moved('a', 'r'), moved('b', 'r')], {}, ['row/reorder b: a,b'], []],
  [
    'a deleted column is made and changed step by step, as undo may bring it back',
    [madeField('a', 'x'), renamedField('b', 'x'), cells('c', 'r', { x: 1 }), removedField('d', 'x')],
    {},
    ['field/create a: a', 'field/update b: b', 'row/update-cells c: c [{"x":1}]', 'field/delete d: d'],
    [],
  ],
  [
    'a new column takes its changes along',
    [madeField('a', 'x'), renamedField('b', 'x')],
    {},
    ['field/create new: a,b'],
    [],
  ],
  [
    'a column that a view write names is changed step by step',
    [renamedField('a', 'x'), renamedField('b', 'x'), sorted('c', 'x')],
    {},
    ['field/update a: a', 'field/update b: b', 'view/config c: c'],
    [],
  ],
  [
    'nothing is merged across a change of columns',
    [cells('a', 'r', { x: 1 }), renamedField('b', 'y'), cells('c', 'r', { z: 1 })],
    {},
    ['row/update-cells a: a [{"x":1}]', 'field/update b: b', 'row/update-cells c: c [{"z":1}]'],
    [],
  ],
  [
    'the last write of a view setting stands for those before, unless one was tried',
    [sorted('a', 'x'), sorted('b', 'y'), sorted('c', 'x'), sorted('d', 'y'), sorted('e', 'x')],
    { c: attempted },
    ['view/config b: a,b', 'view/config c: c', 'view/config e: d,e'],
    [],
  ],
])('%s', (_name, writes, changes, units, cancelled) => {
  const compacted = compactForFlush(entries(writes, changes), { newOpId: () => 'new' })
  expect(compacted.units.map(summary)).toEqual(units)
  expect(compacted.cancelled.sort()).toEqual(cancelled.sort())
})

test('edits on both sides of a deleted column never wait for each other', () => {
  const writes = [cells('a', 'r', { x: 1 }), removedField('b', 'x'), cells('c', 'r', { y: 1 })]
  const [a, b, c] = entries(writes, {})
  const { units } = compactForFlush([a, c], { newOpId: () => 'new', waiting: [b] })
  expect(units.map(({ covers }) => covers)).toEqual([['a'], ['c']])

  // Pages of older builds have merged them.
  const mergedAttempt = cells('new', 'r', { x: 1, y: 1 }).request as RequestOf<'row/update-cells'>
  const merged = entries(writes, { a: { mergedAttempt }, c: { mergedAttempt } })
  expect(sendableEntries(merged, 0)).toEqual(merged)
  expect(maySend(merged, [merged[0], merged[2]], 0)).toBe(true)
})
