import { expect, test } from 'vitest'
import { indentLines, outdentLines, type TextEdit, toggleComments } from './editLines.ts'

/** The text with "|" at both ends of a selection, after the edits. */
function edited(marked: string, edit: (text: string, from: number, to: number) => TextEdit[]): string {
  const [before, selected, after] = marked.split('|')
  let text = before + selected + after
  for (const { at, remove = 0, insert = '' } of edit(
    text,
    before.length,
    before.length + selected.length,
  ).reverse())
    text = text.slice(0, at) + insert + text.slice(at + remove)
  return text
}

test.each([
  ['a\n  |b\nc|', 'a\n  # b\n# c'],
  ['a\n  |# b\n#c|', 'a\n  b\nc'],
  ['|# a\nb|', '# # a\n# b'],
  ['a||', '# a'],
  ['||\nb', '# \nb'],
])('comments in %j become %j', (marked, expected) => {
  expect(edited(marked, (text, from, to) => toggleComments(text, from, to, '#'))).toBe(expected)
})

test('blanks come before and leave each selected line, and take the place of a word', () => {
  expect(edited('a\n|b\nc|', indentLines)).toBe('a\n  b\n  c')
  expect(edited('a |word| b', indentLines)).toBe('a    b')
  const intoTheNextBlock = indentLines('a word', 2, 9)
  expect(intoTheNextBlock).toEqual([{ at: 0, insert: '  ' }])
  expect(edited('   a\n| b\n|c', outdentLines)).toBe('   a\nb\nc')
})
