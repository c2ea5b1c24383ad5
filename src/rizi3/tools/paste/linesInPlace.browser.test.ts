import { afterEach, expect, test } from 'vitest'
import { takeCaret, withCaret } from '../../testing/testCaret.ts'
import { openMemo } from '../../testing/testMemo.ts'
import { pasteInto } from './testing/pasteInto.ts'

afterEach(() => document.body.replaceChildren())

const LINES = { 'text/plain': 'one\ntwo' }
const PARAGRAPHS = { 'text/html': '<p>one</p><p>two</p>' }
const QUOTE = { 'text/html': '<blockquote><p>one</p><p>two</p></blockquote>' }

test.each<[string, string, Record<string, string>, string]>([
  [
    'plain lines are items in a list',
    '<ul><li><p>a|b</p></li><li><p>c</p></li></ul>',
    LINES,
    '<ul><li><p>aone</p></li><li><p>two|b</p></li><li><p>c</p></li></ul>',
  ],
  [
    'paragraphs are items in a list',
    '<ol><li><p>|</p></li></ol>',
    PARAGRAPHS,
    '<ol><li><p>one</p></li><li><p>two|</p></li></ol>',
  ],
  [
    'a quote goes on with lines of another one',
    '<blockquote><p>a</p><p>|</p></blockquote>',
    QUOTE,
    '<blockquote><p>a</p><p>one</p><p>two|</p></blockquote>',
  ],
])('%s', (_what, before, clipboard, after) => {
  const memo = takeCaret(openMemo(before))
  pasteInto(memo, clipboard)
  expect(withCaret(memo)).toBe(after)
})
