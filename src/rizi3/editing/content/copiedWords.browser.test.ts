import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { takeCaret, withCaret } from '../../testing/testCaret.ts'
import { openMemo } from '../../testing/testMemo.ts'
import { pasteInto } from '../../tools/paste/testing/pasteInto.ts'
import { copySelectionTo } from './copyAsJson.ts'

beforeEach(() => void vi.spyOn(console, 'log').mockImplementation(() => {}))
afterEach(() => document.body.replaceChildren())

test.each([
  ['a word of a list', '<ul><li><p>a |b|</p></li></ul>', '<p>|</p>', '<p>b|</p>'],
  ['a word of a quote', '<blockquote><p>|a| b</p></blockquote>', '<h1>|</h1>', '<h1>a|</h1>'],
  ['a word of code', '<pre><code>a |b| c</code></pre>', '<p>|</p>', '<p>b|</p>'],
  ['a heading before other words', '<h1>|a|</h1>', '<p>|b</p>', '<p>a|b</p>'],
  ['all of a memo with one line', '<p>a</p>', '<p>b |c</p>', '<p>b a|c</p>'],
])('%s is pasted as text', (_what, copied, place, pasted) => {
  expect(copyTo(place, copied)).toEqual([pasted, pasted])
})

test.each([
  ['a heading', '<h1>|a|</h1>', /^<h1>a\|<\/h1>$/],
  ['an item', '<ul><li><p>|a|</p></li></ul>', /^<ul><li><p>a\|<\/p><\/li><\/ul>$/],
  ['lines of code', '<pre><code>a |b\nc|</code></pre>', /<pre><code[^>]*>b\nc\|<\/code><\/pre>/],
  ['a centred line that is all of a memo', '<p style="text-align: center">a</p>', /center.*a\|/],
])('%s stays one in an empty line', (_what, copied, pasted) => {
  for (const html of copyTo('<p>|</p>', copied)) expect(html).toMatch(pasted)
})

/** The memo after a paste of what is selected in another, or of all of it, from either form in the clipboard. */
function copyTo(place: string, copied: string) {
  const clipboardData = new DataTransfer()
  const source = openMemo(copied)
  if (copied.includes('|')) takeCaret(source)
  else source.commands.selectAll()
  copySelectionTo(clipboardData, source.view)
  return ['text/json', 'text/html'].map(type => {
    const memo = takeCaret(openMemo(place))
    pasteInto(memo, { [type]: clipboardData.getData(type) })
    return withCaret(memo)
  })
}
