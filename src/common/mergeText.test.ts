import { expect, test } from 'vitest'
import { mergeText, movedOffset } from './mergeText.ts'

test.each([
  ['changes in two places', 'one two three', 'ONE two three', 'one two THREE', 'ONE two THREE'],
  ['one person alone', 'a', 'ab', 'a', 'ab'],
  ['both add at the end', 'a', 'ab', 'ac', 'acb'],
  ['one deletes where the other writes', 'a b c', 'a c', 'a bX c', 'a Xc'],
  ['emojis stay whole', '😀', '😁', '😀x', '😁x'],
])('merging: %s', (_name, before, mine, theirs, merged) =>
  expect(mergeText(before, mine, theirs)).toBe(merged),
)

test('a caret stays with its text', () => {
  expect(movedOffset(4, 'one two', 'one and two')).toBe(4)
  expect(movedOffset(6, 'one two', 'one and two')).toBe(10)
})
