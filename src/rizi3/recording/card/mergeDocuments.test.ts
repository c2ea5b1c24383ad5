import { getSchema, type JSONContent } from '@tiptap/core'
import type { Node } from '@tiptap/pm/model'
import { expect, test } from 'vitest'
import { textBlocks } from '../../kits/textParts.ts'
import { mergeDocuments } from './mergeDocuments.ts'

const schema = getSchema(textBlocks({ codeBlock: false }))

const paragraph = (text: string): JSONContent => ({
  type: 'paragraph',
  content: text ? [{ type: 'text', text }] : [],
})

/** Lines are parted by "/". Signs begin headings and items; a blank before them belongs to the item above. */
function notes(text: string): Node {
  const content: JSONContent[] = []
  for (const line of text.split('/')) {
    const list = content.at(-1)?.type === 'bulletList' ? content.at(-1)! : undefined
    if (line.startsWith('- ')) {
      const item = { type: 'listItem', content: [paragraph(line.slice(2))] }
      if (list) list.content!.push(item)
      else content.push({ type: 'bulletList', content: [item] })
    } else if (line.startsWith('  - ')) {
      const item = { type: 'listItem', content: [paragraph(line.slice(4))] }
      list!.content!.at(-1)!.content!.push({ type: 'bulletList', content: [item] })
    } else if (line.startsWith('# ')) content.push({ ...paragraph(line.slice(2)), type: 'heading' })
    else content.push(paragraph(line))
  }
  return schema.nodeFromJSON({ type: 'doc', content })
}

test.each([
  ['both write the first line', '', 'one', 'two', 'two/one'],
  ['both begin with a list', '', '- one', '- two', '- two/- one'],
  ['both add lines', 'a', 'a/b', 'a/c', 'a/c/b'],
  [
    'one finishes a line and goes on, the other adds one',
    'Bud',
    'Budget/next',
    'Bud/other',
    'Budget/next/other',
  ],
  ['they change neighbouring lines', 'a b c/d e f', 'a b C/d e f', 'a b c/D e f', 'a b C/D e f'],
  ['they change neighbouring items', '- a/- b/- c', '- A/- b/- C', '- a/- B/- c', '- A/- B/- C'],
  ['they change one line', 'one two three', 'ONE two three', 'one two THREE', 'ONE two THREE'],
  ['both go on with one line', 'one', 'one mine', 'one theirs', 'one theirs mine'],
  ['both go on with one line and begin the next', 'one/end', 'one a/b/end', 'one c/d/end', 'one c a/d/b/end'],
  ['both replace one word', 'on the first', 'on the second', 'on the third', 'on the third/on the second'],
  ['both make the same change', 'a b', 'a c', 'a c', 'a c'],
  ['one splits the line that the other writes in', 'one two', 'one/ two', 'one two three', 'one/ two three'],
  ['one joins lines that the other writes in', 'one/two', 'onetwo', 'one/two three', 'two three/onetwo'],
  ['one makes a heading of it', 'one two', '# one two', 'one two three', '# one two three'],
  ['one makes a list of it', 'one two', 'one two three', '- one two', '- one two three'],
  ['one deletes a line', 'a/b/c', 'a/c', 'a/b/c/d', 'a/c/d'],
  ['one deletes a line that the other writes in', 'a/b/c', 'a/c', 'a/b more/c', 'a/b more/c'],
  [
    'one deletes an item, the other writes below it',
    '- a/- b/  - c',
    '- a',
    '- a/- b/  - c d',
    '- a/  - c d',
  ],
  ['both delete all', 'a/b', 'b', 'a', ''],
  [
    'all is written anew while one corrects it',
    '# Plan/The lift opens on Monday./Anna asks Mei./Bring lamps.',
    '# Plan/The lift opens on Tuesday./Anna asks Mei./Bring lamps.',
    '# Result/Nobody found the hall./The date is open.',
    '# Result/Nobody found the hall./The date is open./The lift opens on Tuesday.',
  ],
])('two versions are merged when %s', (_what, base, mine, theirs, merged) => {
  const result = mergeDocuments(notes(base), notes(mine), notes(theirs))
  result.check()
  expect(result.toString()).toBe(notes(merged).toString())
})
