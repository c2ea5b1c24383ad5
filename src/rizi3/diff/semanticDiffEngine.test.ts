import { getSchema, type JSONContent } from '@tiptap/core'
import { StarterKit } from '@tiptap/starter-kit'
import fc from 'fast-check'
import { expect, test } from 'vitest'
import { randomRuns } from '../../common/testing/randomRuns.ts'
import { type DiffResult, SemanticDiffEngine } from './semanticDiffEngine.ts'

const schema = getSchema([StarterKit])

/** One paragraph for each text; a list of texts is a bullet list. */
type Block = string | readonly string[]

function memo(blocks: readonly Block[]): JSONContent {
  const paragraph = (text: string) => ({ type: 'paragraph', content: text ? [{ type: 'text', text }] : [] })
  const item = (text: string) => ({ type: 'listItem', content: [paragraph(text)] })
  const content = blocks.map(block =>
    typeof block === 'string' ? paragraph(block) : { type: 'bulletList', content: block.map(item) },
  )
  return { type: 'doc', content }
}

const compare = (older: readonly Block[], newer: readonly Block[]) =>
  new SemanticDiffEngine(schema).computeDiff(memo(older), memo(newer))

/** The changes as "+new" and "-old". */
function changesOf({ changes, newDoc }: DiffResult): string[] {
  return changes.map(change =>
    change.type === 'delete'
      ? `-${change.deletedContent.map(node => node.textContent).join('|')}`
      : `+${newDoc.textBetween(change.from, change.to, '|')}`,
  )
}

test.each<[string, Block[], Block[], string[]]>([
  ['nothing', ['one', ['a', 'b']], ['one', ['a', 'b']], []],
  ['new words', ['one three'], ['one two three'], ['+two ']],
  [
    'other words in neighbouring lines',
    ['The first', 'The second'],
    ['A first', 'A second'],
    ['+A', '-The', '+A', '-The'],
  ],
  ['a new line among equal ones', ['', 'a', ''], ['', 'a', 'new', ''], ['+new']],
  ['a line that is gone', ['one', 'two', 'three'], ['one', 'three'], ['-two']],
  ['a moved line', ['one', 'two', 'three', 'four'], ['two', 'three', 'four', 'one'], ['-one', '+one']],
  ['an item of a list', ['x', ['a', 'b', 'c']], ['x', ['a', 'c', 'd']], ['-b', '+d']],
  ['one emoji for another', ['so 😀!'], ['so 😁!'], ['+😁', '-😀']],
])('tells of %s', (_name, older, newer, changes) => {
  expect(changesOf(compare(older, newer))).toEqual(changes)
})

test('whoever takes the changes back has the older text again', () => {
  const block = fc.oneof(
    fc.stringMatching(/^[ab 😀😁]{0,6}$/u),
    fc.array(fc.stringMatching(/^[ab]{0,3}$/), { minLength: 1, maxLength: 4 }),
  )
  const blocks = fc.array(block, { minLength: 1, maxLength: 8, size: 'max' })
  fc.assert(
    fc.property(blocks, blocks, (older, newer) => {
      const { changes, newDoc, oldDoc } = compare(older, newer)
      let text = ''
      let pos = 0
      for (const change of changes) {
        if (change.type === 'insert') {
          text += newDoc.textBetween(pos, change.from)
          pos = change.to
        } else if (change.type === 'delete') {
          // It stands before what was inserted in its place.
          if (change.from > pos) text += newDoc.textBetween(pos, change.from)
          pos = Math.max(pos, change.from)
          text += change.deletedContent.map(node => node.textContent).join('')
        }
      }
      expect(text + newDoc.textBetween(pos, newDoc.content.size)).toBe(oldDoc.textContent)
    }),
    randomRuns(300),
  )
})

test.each([
  ['is no document', { type: 'paragraph' }],
  ['holds a type of a newer build', { type: 'doc', content: [{ type: 'hologram' }] }],
  ['breaks the rules of a block', { type: 'doc', content: [{ type: 'bulletList' }] }],
])('refuses what %s', (_name, json) => {
  expect(() => new SemanticDiffEngine(schema).computeDiff(json, memo(['']))).toThrow(
    'Diff computation failed: ',
  )
})

test('keeps the last ten results', () => {
  const engine = new SemanticDiffEngine(schema)
  const diff = (text: string) => engine.computeDiff(memo(['']), memo([text]))
  const first = diff('0')
  const others = Array.from({ length: 9 }, (_, at) => diff(String(at + 1)))
  expect(diff('0')).toBe(first)
  diff('10')
  expect(diff('9')).toBe(others[8])
  expect(diff('0')).not.toBe(first)
})
