import type { Editor } from '@tiptap/core'
import { Fragment } from '@tiptap/pm/model'
import { TextSelection } from '@tiptap/pm/state'
import { afterEach, expect, test } from 'vitest'
import { userEvent } from 'vitest/browser'
import * as Y from 'yjs'
import { LINE_END, LINE_START, typed } from '../../../common/testing/caretKeys.ts'
import { runAction } from '../../editing/actions.ts'
import { ensureBlockIds } from '../../editing/blockIds.ts'
import { takeCaret } from '../../testing/testCaret.ts'
import { openMemo, openSharedMemo } from '../../testing/testMemo.ts'
import { removePlaceholder } from '../uploads/placeholderUploads.ts'
import { columnsIn, setWidths, wrapBlockInColumns } from './columnSteps.ts'

afterEach(() => document.body.replaceChildren())

const column = (content: string, width?: number) =>
  `<div data-type="column"${width ? ` data-width="${width}"` : ''}>${content}</div><div data-type="columnTool"></div>`
const row = (...columns: string[]) => `<div data-type="columns">${columns.join('')}</div>`

/** Lines as text, columns as `{one/two}` with their widths. */
function drawn(memo: ReturnType<typeof openMemo>): string {
  const draw = (node: typeof memo.state.doc): string =>
    node.isTextblock
      ? node.textContent
      : node.type.name === 'columns'
        ? `{${node.children
            .filter(each => each.type.name === 'column')
            .map(draw)
            .join('/')}}`
        : node.children.map(draw).join(',') + (node.attrs.width ? ` ${node.attrs.width}` : '')
  return memo.state.doc.children.map(draw).join('|')
}

test.each([
  ['the second of two', row(column('<p>a</p>'), column('<p>|b</p>')), 'a'],
  ['one beside an empty one', `<p>x</p>${row(column('<p>|a</p>'), column('<p></p>'))}`, 'x'],
  [
    'the middle of three',
    row(column('<p>a</p>', 20), column('<p>|b</p>', 30), column('<p>c</p>', 50)),
    '{a 28.57/c 71.43}',
  ],
])('Backspace at the start of %s takes the column away', async (_which, before, after) => {
  const memo = takeCaret(openMemo(before))
  await userEvent.keyboard('{Backspace}')
  expect(drawn(memo)).toBe(after)
})

test.each([
  ['what typing has made a heading', '<p>|b</p>', '# ', '# b'],
  ['what typing has made a quote', '<p>|b</p>', '> ', '> b'],
  ['what typing has made a list', '<p>|b</p>', '- ', '- b'],
  ['the indent of its first line', '<p data-indent="1">|b</p>', '', 'b'],
  ['the quote around its first line', '<blockquote><p>|b</p><p>c</p></blockquote>', '', 'b,c'],
  ['the list around its first line', '<ul><li><p>|b</p></li></ul>', '', 'b'],
])('Backspace at the start of a column first takes back %s', async (_what, content, typed, after) => {
  const memo = takeCaret(openMemo(row(column('<p>a</p>'), column(content))))
  await userEvent.keyboard(`${typed}{Backspace}`)
  expect(drawn(memo)).toBe(`{a/${after}}`)
  const { $from } = memo.state.selection
  expect([$from.node(-1).type.name, $from.parent.type.name]).toEqual(['column', 'paragraph'])
  expect($from.parent.attrs.indent).toBeFalsy()
})

test.each([
  ['the first of two columns', row(column('<p>|a|</p>'), column('<p>b</p>')), 'x|b'],
  ['the second of two columns', row(column('<p>a</p>'), column('<p>|b|</p>')), 'a|x'],
  ['the only column with text', `${row(column('<p>|a|</p>'), column('<p></p>'))}<p>b</p>`, 'x|b'],
  ['one of three columns', row(column('<p>a</p>'), column('<p>|b|</p>'), column('<p></p>')), '{a,x/}'],
  ['each of two beside a third', row(column('<p>|a</p>'), column('<p>b|</p>'), column('<p>c</p>')), 'x|c'],
])('%s goes when it is emptied, and the next word begins a line', async (_which, before, after) => {
  const memo = takeCaret(openMemo(before))
  await userEvent.keyboard('{Delete}x')
  expect(drawn(memo)).toBe(after)
})

const PICTURE = '<img src="/a.svg" data-id="a">'

test.each([
  ['a column was emptied', row(column(PICTURE), column('<p>b|</p>')), '{Backspace}', '*,x'],
  ['Backspace took a column away', row(column(PICTURE), column('<p>|b</p>')), '{Backspace}', '*,x'],
  ['Tab led to its column', row(column('<p>a|</p>'), column(PICTURE)), '{Tab}', 'a,*,x'],
  [
    'all text of its column was selected',
    row(column(`${PICTURE}<p>a|</p><p>b</p>`), column('<p>c</p>')),
    '{ControlOrMeta>}a{/ControlOrMeta}',
    '*,x,c',
  ],
])('the next letter leaves a picture alone once %s', async (_what, before, keys, after) => {
  const memo = takeCaret(openMemo(before))
  await userEvent.keyboard(`${keys}x`)
  expect(memo.state.doc.textBetween(0, memo.state.doc.content.size, ',', '*')).toBe(after)
})

test('where a picture was deleted with its column, the next word begins a line', async () => {
  const memo = takeCaret(openMemo(row(column('<p>a|</p>'), column(PICTURE), column('<p>c</p>'))))
  await userEvent.keyboard('{Tab}{Backspace}{Backspace}x')
  expect(drawn(memo)).toBe('{a,x/c}')
})

test.each<[string, string, (memo: Editor) => unknown]>([
  ['Escape closes the slash menu', '<p>|</p>', () => userEvent.keyboard('/h2{Escape}')],
  ['a heading becomes text', '<h2>|</h2>', memo => runAction(memo, 'text')],
  ['a list becomes text', '<ul><li><p>|</p></li></ul>', memo => runAction(memo, 'bulletList')],
  ['an empty line goes', '<p></p><p>|</p>', () => userEvent.keyboard('{Backspace}')],
  [
    'an upload is cancelled',
    '<p>|</p>',
    memo => {
      memo.commands.insertContent({ type: 'imageUpload', attrs: { nodeId: 'new' } })
      removePlaceholder(memo, 'new')
    },
  ],
])('a column without text stays when %s', async (_what, content, act) => {
  const memo = takeCaret(openMemo(row(column('<p>a</p>'), column(content))))
  await act(memo)
  expect(drawn(memo)).toBe('{a/}')
})

test('columns that came into a column leave what stands below them', () => {
  const memo = openMemo('<p></p>')
  const quoted = `<blockquote>${row(column('<p>a</p>'), column('<p>b</p>'))}</blockquote>`
  memo.commands.insertContentAt(0, `${row(column(quoted))}<p>c</p><p>d</p>`)
  expect(drawn(memo)).toMatch(/^a,b\|c\|d/)
})

test('keys lead through the columns and out of them', async () => {
  const memo = takeCaret(openMemo(`<p>x</p>${row(column('<p>a|</p>'), column('<p>b</p>'))}`))
  await userEvent.keyboard(`{Tab}1${typed(LINE_END)}{ArrowDown}2{ArrowUp}3`)
  expect(drawn(memo)).toBe('x|{a/31b}|2')
  await userEvent.keyboard(`${typed(LINE_START)}{ArrowUp}4{ArrowUp}5`)
  expect(drawn(memo)).toBe('x5|{a4/31b}|2')
})

test('in a list at the edge of a column, keys change the level of the item', async () => {
  const memo = takeCaret(openMemo(row(column('<ul><li>a</li><li>b|</li></ul>'), column('<p>c</p>'))))
  await userEvent.keyboard('{Tab}')
  expect(memo.getHTML().match(/<ul/g)).toHaveLength(2)
  memo.commands.setTextSelection(5)
  await userEvent.keyboard('{Backspace}')
  expect(drawn(memo)).toBe('{a,b/c}')
})

test('columns are inserted, and pasted ones never stand in a column', () => {
  const memo = openMemo('<p></p>')
  memo.commands.insertColumns(3)
  memo.commands.insertContent('first')
  expect(drawn(memo)).toBe('{first//}|')
  memo.view.pasteHTML(row(column('<p>a</p>'), column('<p>b</p>')))
  expect(drawn(memo).match(/\{/g)).toHaveLength(1)
  expect(drawn(memo)).toContain('a,b')
})

test('columns are inserted below a picture that is all there is', () => {
  const memo = openMemo(PICTURE)
  memo.commands.setNodeSelection(0)
  expect(runAction(memo, 'column')).toBe(true)
  expect(drawn(memo)).toBe('|{/}|')
})

test('a divider leaves alone what a colleague does with another one while it is dragged', async () => {
  const content = row(...['a', 'b', 'c', 'd'].map(text => column(`<p>${text}</p>`, 25)))
  const { editors, synchronise } = openSharedMemo(2, content)
  const [anna, mei] = editors
  ensureBlockIds(anna)
  synchronise()
  const [divider, next] = anna.view.dom.querySelectorAll('.column-tool')
  const moveAnother = () => {
    const { tr, doc } = mei.state
    const [, , third, last] = columnsIn(doc.firstChild!, 0)
    setWidths(tr, [third, last], ({ node }) => (node === last.node ? 40 : 10))
    mei.view.dispatch(tr)
    synchronise()
  }
  divider.addEventListener('gotpointercapture', moveAnother, { once: true })
  await userEvent.dragAndDrop(divider, next)
  expect(drawn(anna)).toBe('{a 40/b 10/c 10/d 40}')
})

test('what colleagues leave with one column, or without a divider, is put right once', async () => {
  const { editors, synchronise } = openSharedMemo(2, `${row(column('<p>a</p>'), column('<p>b</p>'))}<p>x</p>`)
  const [anna, mei] = editors
  const remove = (memo: typeof anna, text: string) =>
    memo.state.doc.descendants((node, position) => {
      if (node.type.name === 'column' && node.textContent === text)
        memo.view.dispatch(memo.state.tr.delete(position, position + node.nodeSize))
    })
  remove(anna, 'b')
  synchronise()
  expect(drawn(mei)).toBe('a|x')
})

test('the caret stays with the line that is moved out of two columns', () => {
  const memo = takeCaret(openMemo(`<p>x</p>${row(column('<p>a</p>'), column('<p>|b</p>'))}`))
  const { tr: transaction, selection } = memo.state
  const line = selection.$from.parent
  const place = selection.$from.before()
  transaction.delete(place, place + line.nodeSize).insert(0, line)
  transaction.setSelection(TextSelection.create(transaction.doc, 1))
  memo.view.dispatch(transaction.setMeta('uiEvent', 'drop'))
  expect(drawn(memo)).toBe('b|x|a')
  expect(memo.state.selection.$from.parent.textContent).toBe('b')
})

test('typing in columns that a drop has just made leaves their lines to whoever else writes there', () => {
  const { editors, copies } = openSharedMemo(1, '<p>one</p>')
  const [memo] = editors
  const { state, view } = memo
  const { tr, schema } = state
  wrapBlockInColumns(tr, 0, Fragment.from(schema.nodes.paragraph.create(null, schema.text('two'))), 'right')
  view.dispatch(tr)
  const lines = [...copies[0].getXmlFragment('default').createTreeWalker(each => each instanceof Y.XmlText)]
  memo.commands.insertContentAt(memo.state.doc.content.size - 5, '!')
  expect(memo.getText()).toContain('two!')
  expect(lines.map(({ _item }) => _item!.deleted)).toEqual([false, false])
})
