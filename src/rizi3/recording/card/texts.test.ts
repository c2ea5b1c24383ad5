/*
 * Pins the text rules that a card relies on: how speakers are renamed and named, how two edits of
 * the same notes come together, and how times are shown. The tables run one case per row; in the
 * merge table each letter stands for a paragraph, so a string is a whole document.
 */
import { expect, test } from 'vitest'
import { buildNameReplacer, speakerDisplayName } from '../speakers/speakers.ts'
import { mergeBlocks } from './mergeBlocks.ts'
import { formatDuration, formatTimeRange } from './time.ts'

// A longer name wins over a shorter one inside it, a swap of two names isn't undone, and Anna,
// Speaker 10 and bare numbers stay as they are.
test.each([
  ['Ann Lee met Ann', { Ann: 'Xu', 'Ann Lee': 'Yao' }, 'Yao met Xu'],
  ['Ann thanks Bo, Bo thanks Ann', { Ann: 'Bo', Bo: 'Ann' }, 'Bo thanks Ann, Ann thanks Bo'],
  ['Speaker 10 and Speaker 1', { 'Speaker 1': 'Ann' }, 'Speaker 10 and Ann'],
  ['Anna sees 会Ann', { Ann: 'Xu' }, 'Anna sees 会Xu'],
  ['Room 3 at 3', { 3: 'Ann' }, 'Room 3 at 3'],
])('names in "%s" are replaced in one pass', (text, names, after) => {
  const renames = Object.entries(names).map(([from, to]) => ({ from, to }))
  expect(buildNameReplacer(renames)(text)).toBe(after)
})

test('a speaker is called by the directory, and else by what the sentence says', () => {
  const persons = new Map([['1', 'Mei']])
  expect(speakerDisplayName({ userId: '1', userName: 'Old' }, persons)).toBe('Mei')
  expect(speakerDisplayName({ userId: '2', speaker: 'Speaker 1' }, persons)).toBe('Speaker 1')
  expect(speakerDisplayName({}, persons, 'nobody')).toBe('nobody')
})

const blocks = (text: string) => ({
  type: 'doc',
  content: [...text].map(letter => ({ type: 'paragraph', content: [{ type: 'text', text: letter }] })),
})

// The columns are the base, the own text, the other text and the result. Where both change one
// block, the own one stands: aXc against aYc gives aXc.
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

test('times read like a clock', () => {
  expect([5, 768, 3768].map(formatDuration)).toEqual(['00:05', '12:48', '1:02:48'])
  const start = new Date(2026, 11, 18, 10, 2).getTime()
  expect(formatTimeRange(start, start + 42 * 60_000, 'en')).toBe('Dec 18, 10:02 – 10:44')
  expect(formatTimeRange(null, null, 'en')).toBe('')
})
