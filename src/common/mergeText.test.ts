import { expect, test } from 'vitest'
import { mergeText, mergeWords, movedOffset } from './mergeText.ts'

test.each([
  ['changes in two places', 'one two three', 'ONE two three', 'one two THREE', 'ONE two THREE'],
  ['one person alone', 'a', 'ab', 'a', 'ab'],
  ['both add at the end', 'a', 'ab', 'ac', 'acb'],
  ['one deletes where the other writes', 'a b c', 'a c', 'a bX c', 'a Xc'],
  ['emojis stay whole', '😀', '😁', '😀x', '😁x'],
])('merging: %s', (_name, before, mine, theirs, merged) =>
  expect(mergeText(before, mine, theirs)).toBe(merged),
)

test.each([
  ['a longer word, and words behind it', 'Crash', 'Crashes', 'Crash at start', 'Crashes at start'],
  ['the same the other way round', 'Crash', 'Crash at start', 'Crashes', 'Crashes at start'],
  ['two longer words', 'Big crash', 'Big crashes', 'Big crashing', 'Big crashing crashes'],
  ['words behind a space', 'Crash ', 'Crash here', 'Crash often', 'Crash often here'],
  ['words in two places', 'Crash in app', 'Crashes in app', 'Crash in apps', 'Crashes in apps'],
])('merging whole words: %s', (_name, before, mine, theirs, merged) =>
  expect(mergeWords(before, mine, theirs)).toBe(merged),
)

test('a caret stays with its text', () => {
  expect(movedOffset(4, 'one two', 'one and two')).toBe(4)
  expect(movedOffset(6, 'one two', 'one and two')).toBe(10)
})
