import type { Editor } from '@tiptap/core'
import { afterEach, expect, test } from 'vitest'
import { userEvent } from 'vitest/browser'
import { compose } from '../../../common/testing/compose.ts'
import { drawTable } from '../../testing/drawTable.ts'
import { takeCaret } from '../../testing/testCaret.ts'
import { openMemo, openSharedMemo } from '../../testing/testMemo.ts'

afterEach(() => document.body.replaceChildren())

const table = (...rows: string[]) =>
  `<table>${rows.map(row => `<tr><td>${row.split(' ').join('</td><td>')}</td></tr>`).join('')}</table>`

/** The columns of a memo are divided by "|", and its cells by "/" where a row ends. */
const draw = ({ state: { doc } }: Editor) =>
  doc.children
    .map(block => {
      if (block.type.name === 'table') return drawTable(doc)
      const columns = block.children.filter(({ type }) => type.name === 'column')
      return columns.map(column => column.textContent).join('|') || block.textContent
    })
    .join(' ')

const columns = (...each: string[]) =>
  `<div data-type="columns">${each.map(content => `<div data-type="column">${content}</div><div data-type="columnTool"></div>`).join('')}</div>`

test.each([
  ['within a row', table('a|a b c|c', 'd e f'), 'ax.c/def'],
  ['from one row into the next', table('a b|b c', 'd e|e f'), 'abx./.ef'],
  ['from the end of a cell', table('a| b c|c', 'd e f'), 'ax.c/def'],
  ['in whole cells', table('|a b c|', 'd e f'), 'x../def'],
  ['from the text above', `<p>o|ne</p><hr>${table('a b|b c')}`, 'ox .bc'],
  ['into the text below', `${table('a b|b c')}<hr><p>o|ne</p>`, 'abx. ne'],
  [
    'in merged cells',
    '<table><tr><td colspan="2">a|a</td></tr><tr><td>b</td><td>c|c</td></tr></table>',
    'axax/.c',
  ],
  ['from one column into the next', columns('a|a', 'b', 'c|c'), 'ax|c'],
  ['out of a column', `${columns('a', 'b|b')}<p>c|c</p>`, 'a|bx c'],
  ['from a column into a cell', columns('a|a', `b${table('c d|d')}`), 'ax|d'],
  ['in a list', '<table><tr><td><ul><li>a|a</li><li>b</li></ul></td><td>c|c</td></tr></table>', 'axc'],
])(
  'text selected %s is replaced, and every cell and column stays in its place',
  async (_where, content, after) => {
    const memo = takeCaret(openMemo(content))
    await userEvent.keyboard('x')
    expect(draw(memo)).toBe(after)
  },
)

test('a selection from a card into a column begins with the text before the card', async () => {
  const memo = openMemo(`${columns('a', 'b')}<hr>`)
  memo.view.focus()
  memo.commands.setTextSelection({ from: memo.state.doc.content.size - 1, to: 4 })
  await userEvent.keyboard('x')
  expect(draw(memo)).toBe('ax ')
})

test('a triple click in a cell selects its line, not the whole cell', async () => {
  const memo = openMemo('<table><tr><td><p>a</p><p>b</p></td><td>c</td></tr></table>')
  await userEvent.tripleClick(memo.view.dom.querySelectorAll('p')[0])
  await userEvent.keyboard('x')
  expect(draw(memo)).toBe('xbc')
})

test.each<[hand: string, press: () => Promise<unknown>, after: string]>([
  ['Backspace', () => userEvent.keyboard('{Backspace}'), 'ax./.dd'],
  ['cutting', () => userEvent.keyboard('{ControlOrMeta>}x{/ControlOrMeta}'), 'ax./.dd'],
  ['an input method', () => compose('y'), 'ayx./.dd'],
])('%s does the same, also while a colleague writes', async (_hand, press, after) => {
  const { editors, synchronise } = openSharedMemo(2, `<p>one</p>${table('a|a b', 'c d|dd')}`)
  const [memo, colleague] = editors
  takeCaret(memo)
  synchronise()
  colleague.commands.insertContentAt(1, 'far ')
  synchronise()
  await press()
  await userEvent.keyboard('x')
  expect(draw(memo)).toBe(`far one ${after}`)
})
