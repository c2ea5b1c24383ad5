import { afterEach, expect, test } from 'vitest'
import { userEvent } from 'vitest/browser'
import { takeCaret } from '../../testing/testCaret.ts'
import { openMemo } from '../../testing/testMemo.ts'

afterEach(() => document.body.replaceChildren())

const table = (...rows: string[][]) => {
  const cells = rows.map(row => `<tr>${row.map(cell => `<td>${cell}</td>`).join('')}</tr>`)
  return `<table>${cells.join('')}</table>`
}

test.each([
  ['ArrowDown', 'below a table that ends the memo', table(['a', 'b'], ['c|', 'd']), 'a,b,c,d,x'],
  ['ArrowUp', 'above a table that begins the memo', table(['a', 'b|'], ['c', 'd']), 'x,a,b,c,d'],
  ['ArrowDown', 'in the text below', `${table(['a|', 'b'])}<p>c</p>`, 'a,b,xc'],
  ['ArrowDown', 'in the next row', table(['a|', 'b'], ['c', 'd']), 'a,b,xc,d'],
  ['ArrowDown', 'in the next line of a cell', table(['<p>a|</p><p>c</p>', 'b']), 'a,cx,b'],
])('%s goes on %s', async (key, _where, content, after) => {
  const memo = takeCaret(openMemo(content))
  await userEvent.keyboard(`{${key}}x`)
  expect(memo.getText({ blockSeparator: ',' }).replace(/,+/g, ',').replace(/^,|,$/g, '')).toBe(after)
})
