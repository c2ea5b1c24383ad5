import { afterEach, expect, test } from 'vitest'
import { userEvent } from 'vitest/browser'
import { TEXT_END, typed, WORD_LEFT, WORD_RIGHT } from '../../../common/testing/caretKeys.ts'
import { selectedPart } from '../../editing/content/selectedPart.ts'
import { takeCaret } from '../../testing/testCaret.ts'
import { openMemo } from '../../testing/testMemo.ts'

afterEach(() => document.body.replaceChildren())

const table = (...rows: string[]) =>
  `<table>${rows.map(row => `<tr><td>${row.split(' ').join('</td><td>')}</td></tr>`).join('')}</table>`

const columns = (...each: string[]) =>
  `<div data-type="columns">${each.map(content => `<div data-type="column">${content}</div><div data-type="columnTool"></div>`).join('')}</div>`

test.each([
  ['stay in a cell', typed(WORD_LEFT), table('a b', 'c d|d'), 'd'],
  ['stay in a cell', typed(WORD_RIGHT), table('a a|a', 'b c'), 'a'],
  ['stay in a cell', typed(TEXT_END), `${table('a|a b')}<p>below</p>`, 'a'],
  ['stay in a cell of the first row', '{ArrowUp}', `<p>above</p>${table('a b|b')}`, 'b'],
  ['stay in a cell once text is selected', '{ArrowRight}{ArrowRight}{ArrowRight}', table('a b|b c'), 'b'],
  ['stay in a cell once text is selected', '{ArrowLeft}{ArrowLeft}{ArrowLeft}', table('a bb| c'), 'bb'],
  ['stay in a column', '{ArrowDown}{ArrowDown}', columns('<p>a|a</p>', '<p>b</p><p>c</p>'), 'a'],
  [
    'stay in a column that ends in a table',
    '{ArrowDown}{ArrowDown}',
    columns(`<p>a|a</p>${table('b c')}`, 'd'),
    'abc',
  ],
  ['take whole cells from a caret at the edge', '{ArrowRight}', table('a| b c'), 'ab'],
  ['stay in the table with these', '{ArrowRight}{ArrowRight}{ArrowRight}', table('a b| c', 'd e f'), 'bc'],
  ['stay in the table with these', '{ArrowDown}{ArrowDown}{ArrowDown}', `${table('a|', 'b')}<p>c</p>`, 'ab'],
  ['stop at a table', '{ArrowDown}', `<p>a|b</p>${table('c d')}<p>e</p>`, 'b'],
  ['stop at a table', '{ArrowUp}', `<p>a</p>${table('b c')}<p>d|e</p>`, 'd'],
  ['then take it whole', '{ArrowDown}{ArrowDown}', `<p>a|b</p>${table('c d')}${table('e')}<p>f</p>`, 'bcde'],
  ['then take it whole', '{ArrowUp}{ArrowUp}', `<p>a</p>${table('b c', 'd e')}<p>f|g</p>`, 'bcdef'],
  ['let go of it again', '{ArrowDown}{ArrowDown}{ArrowUp}', `<p>a|b</p>${table('c d')}<p>e</p>`, 'b'],
  ['take one that ends the memo', '{ArrowDown}{ArrowDown}', `<p>a|b</p>${table('c d')}`, 'bcd'],
  ['let go of that again', '{ArrowDown}{ArrowDown}{ArrowUp}', `<p>a|b</p>${table('c d', 'e f')}`, 'b'],
])('Shift and keys that move the caret %s: %s', async (_what, keys, content, selected) => {
  const memo = takeCaret(openMemo(content))
  await userEvent.keyboard(`{Shift>}${keys}{/Shift}`)
  await expect.poll(() => selectedPart(memo)?.content.textContent).toBe(selected)
})

test.each([
  ['ArrowRight', 'bb!'],
  ['ArrowLeft', '!bb'],
])('%s leaves selected text at its edge, and stays in its cell', async (key, text) => {
  const memo = takeCaret(openMemo(table('a |bb|', 'c d')))
  await userEvent.keyboard(`{${key}}!`)
  await expect.poll(() => memo.state.selection.$head.parent.textContent).toBe(text)
})
