import { getSchema } from '@tiptap/core'
import type { Node } from '@tiptap/pm/model'
import { EditorState, type Transaction } from '@tiptap/pm/state'
import StarterKit from '@tiptap/starter-kit'
import { expect, test } from 'vitest'
import { createRangeFollower } from './followRange.ts'
import { mapAnchorPosition } from './mapAnchorPosition.ts'

const schema = getSchema([StarterKit])
const doc = (...lines: string[]) =>
  schema.node(
    'doc',
    null,
    lines.map(line => schema.node('paragraph', null, line ? schema.text(line) : [])),
  )

/** Drops the block at one index so that it comes to stand before another one. */
const drop =
  (index: number, target: number, isCopy = false) =>
  (tr: Transaction) => {
    const positionOf = (at: number) =>
      tr.before.children.slice(0, at).reduce((sum, each) => sum + each.nodeSize, 0)
    const block = tr.before.child(index)
    if (!isCopy) tr.delete(positionOf(index), positionOf(index) + block.nodeSize)
    return tr.insert(tr.mapping.map(positionOf(target)), block).setMeta('uiEvent', 'drop')
  }

const textIn = (doc: Node, from: number, to: number) => doc.textBetween(from, to, '|')

test.each<[string, string, (tr: Transaction) => Transaction, string[]]>([
  ['text typed at its end joins it', 'two', tr => tr.insertText('!', 8), ['two!']],
  ['text typed at its start stays out', 'two', tr => tr.insertText('!', 5), ['two']],
  ['a line split in it stays in it', 'two', tr => tr.split(6), ['t|wo']],
  ['a new line behind it stays out', 'three', tr => tr.split(14), ['three']],
  ['deleted text is gone', 'two', tr => tr.delete(5, 8), []],
  [
    'text written anew in a quote is followed',
    'four',
    tr => tr.replaceWith(15, 21, schema.node('blockquote', null, tr.doc.child(1))),
    ['four'],
  ],
  ['a dropped block takes it along', 'two', drop(0, 3), ['two']],
  ['a copied block leaves it behind', 'two', drop(0, 3, true), ['two']],
  ['a block dragged out of it is left behind', 'one two three|four|five', drop(1, 4), ['one two three|five']],
  [
    'a block dragged to another place inside it stays',
    'one two three|four|five',
    drop(1, 1),
    ['one two three|four|five'],
  ],
  [
    'a block dropped into it is left out',
    'one two three|four|five',
    drop(3, 1),
    ['one two three', 'four|five'],
  ],
  ['the half that stays counts when a block goes elsewhere', 'three|four', drop(0, 4), ['four']],
])('%s', (_what, commented, edit, expected) => {
  const before = doc('one two three', 'four', 'five', 'six')
  const { size } = before.content
  let from = 0
  while (!textIn(before, from, size).startsWith(commented)) from++
  let to = from
  while (textIn(before, from, to) !== commented) to++
  while (textIn(before, from + 1, to) === commented) from++

  const transaction = edit(EditorState.create({ doc: before }).tr)
  const ranges = createRangeFollower([transaction])({ from, to })
  expect(ranges.map(range => textIn(transaction.doc, range.from, range.to))).toEqual(expected)
})

test.each<[string, string[], number, (transaction: Transaction) => Transaction, number]>([
  ['after what is typed at it', ['one'], 4, tr => tr.insertText('!', 4), 5],
  [
    'before a line break typed at it',
    ['one'],
    4,
    tr => tr.insert(4, tr.doc.type.schema.nodes.hardBreak.create()),
    4,
  ],
  ['behind its line, when Enter makes another one', ['one', 'two'], 5, tr => tr.split(4), 5],
  ['before a new last line', ['one', ''], 7, tr => tr.split(6), 7],
])("a comment's edge stays %s", (_where, lines, position, edit, expected) => {
  const { tr: transaction } = EditorState.create({ doc: doc(...lines) })
  expect(mapAnchorPosition(edit(transaction), position)).toBe(expected)
})
