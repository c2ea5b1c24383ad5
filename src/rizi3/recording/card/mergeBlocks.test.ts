import { expect, test } from 'vitest'
import { mergeBlocks } from './mergeBlocks.ts'

const blocks = (text: string) => ({
  type: 'doc',
  content: [...text].map(letter => ({ type: 'paragraph', content: [{ type: 'text', text: letter }] })),
})

test.each([
  ['both add', 'ab', 'abc', 'xab', 'xabc'],
  ['each changes another block', 'abc', 'Abc', 'abC', 'AbC'],
  ['both change one block', 'abc', 'aXc', 'aYc', 'aXc'],
  ['one changes what the other follows with more', 'ab', 'aB', 'abc', 'aBc'],
  ['one deletes, one adds', 'abc', 'ac', 'abcd', 'acd'],
  ['only the other writes', 'ab', 'ab', 'b', 'b'],
])('notes are merged by blocks when %s', (_what, base, own, other, merged) => {
  expect(mergeBlocks(blocks(base), blocks(own), blocks(other))).toEqual(blocks(merged))
})
