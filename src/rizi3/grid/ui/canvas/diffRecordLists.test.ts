import { expect, test } from 'vitest'
import type { GridRecord } from '../../core/index.ts'
import { diffRecordLists, type RecordListChange } from './diffRecordLists.ts'

const [a, b, c, x, y, b2] = ['a', 'b', 'c', 'x', 'y', 'b'].map((rowId): GridRecord => ({ rowId, rev: 1 }))
const reset: RecordListChange[] = [{ kind: 'reset' }]

test.each([
  ['nothing', [a, b], [a, b], []],
  ['a row goes', [a, b, c], [a, c], [{ kind: 'remove', indices: [1] }]],
  ['a row comes', [a, c], [a, b, c], [{ kind: 'insert', records: [b], index: 1 }]],
  ['a row changes', [a, b], [a, b2], [{ kind: 'update', records: [b2], indices: [1] }]],
  ['rows swap', [a, b], [b, a], [{ kind: 'update', records: [b, a], indices: [0, 1] }]],
  ['one goes and others move', [a, b, c], [c, a], reset],
  ['rows come in two places', [a, b], [a, x, b, y], reset],
  ['the first rows come', [], [a], reset],
])('%s', (_name, before, after, changes) => expect(diffRecordLists(before, after)).toEqual(changes))
