/*
 * Checks section bounds and heading ids on documents built from short strings. A block with one
 * letter takes three positions, the letter and its two edges, which gives the numbers in the
 * expected ids.
 */
import { getSchema } from '@tiptap/core'
import { StarterKit } from '@tiptap/starter-kit'
import { expect, test } from 'vitest'
import { BlockIds } from '../blockIds.ts'
import { buildHeadingOutline, headingIdAt } from './headingOutline.ts'

const schema = getSchema([StarterKit, BlockIds.configure({ types: ['heading'] })])

/** A memo of blocks such as "1 Plan #a", a heading of level 1 with an id, and "text". */
function memo(...blocks: string[]) {
  const nodes = blocks.map(block => {
    const [, level, text, id = null] = /^(?:(\d) )?([^#]*?)(?: ?#(\w+))?$/.exec(block)!
    const content = text ? [schema.text(text)] : []
    return level
      ? schema.node('heading', { level: Number(level), id }, content)
      : schema.node('paragraph', null, content)
  })
  return schema.node('doc', null, nodes)
}

// Indexes count from 0 and include both ends: in the first row A owns blocks 1 to 6, up to the
// next heading of level 1 at 7. Null means no text or nothing below.
test.each<[string, string[], (readonly number[] | null)[]]>([
  [
    'a bigger heading or one of the same rank',
    ['1 A', 'a', '2 B', 'b', 'c', '2 C', 'd', '1 D', 'e'],
    [
      [1, 6],
      [3, 4],
      [6, 6],
      [8, 8],
    ],
  ],
  [
    'the end of the memo, also past smaller headings',
    ['before', '3 A', '2 B', '4 C', '3 D'],
    [null, [3, 4], null, null],
  ],
  ['nowhere without text', ['1 ', 'a', '1 B', 'b'], [null, [3, 3]]],
])('a section ends at %s', (_name, blocks, sections) => {
  const doc = memo(...blocks)
  const outline = buildHeadingOutline(doc)
  expect(outline.map(heading => heading.childIndexRange)).toEqual(sections)
  for (const { foldable, range, childIndexRange, pos, node } of outline) {
    expect(foldable).toBe(childIndexRange !== null)
    if (range) expect(range.from).toBe(pos + node.nodeSize)
    // The end lies behind the last block of the section, where index() gives the next block, or
    // the block count at the end of the memo.
    if (range) expect(doc.resolve(range.to).index()).toBe(childIndexRange![1] + 1)
  }
})

test('a heading is named by its own id, or by its position where that is missing or not its own', () => {
  // Both headings with #b lose that name. Position 12 is the end of the memo, where no block
  // follows.
  const doc = memo('1 A #a', '1 B #b', '2 C #b', '2 D')
  expect(buildHeadingOutline(doc).map(heading => heading.id)).toEqual(['a', 'h-3', 'h-6', 'h-9'])
  expect([0, 1, 4, 12].map(position => headingIdAt(doc, position))).toEqual(['a', 'a', 'h-3', undefined])
})
