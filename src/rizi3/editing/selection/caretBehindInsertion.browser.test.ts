import { NodeSelection } from '@tiptap/pm/state'
import { afterEach, expect, test, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import { takeCaret } from '../../testing/testCaret.ts'
import { openMemo } from '../../testing/testMemo.ts'

afterEach(() => document.body.replaceChildren())

test.each([
  ['at the end of a memo', '<p>a|</p>', 'a|[image]|b'],
  ['above text', '<p>a|</p><p>c</p>', 'a|[image]|b|c'],
])('a card that is inserted %s is not what the next letter replaces', async (_where, content, after) => {
  const memo = takeCaret(openMemo(content))
  memo.commands.insertContent({ type: 'image', attrs: { src: '/a.svg' } })
  await userEvent.keyboard('b')
  const drawn = memo.state.doc.children.map(block =>
    block.isTextblock ? block.textContent : `[${block.type.name}]`,
  )
  expect(drawn.join('|')).toBe(after)
})

test('a selected card that gets its id late stays selected', () => {
  vi.useFakeTimers()
  const memo = openMemo('<p>a</p><img src="/a.svg"><p>b</p>')
  memo.commands.setNodeSelection(3)
  vi.runOnlyPendingTimers()
  vi.useRealTimers()
  expect(memo.state.doc.child(1).attrs.id).toBeTruthy()
  expect(memo.state.doc.childCount).toBe(3)
  expect(memo.state.selection.from).toBe(3)
})

test('a selected meeting card stays selected when it changes', () => {
  const memo = openMemo(`<div data-type="aiMeetingNote" data-meeting='{"cardId":"a"}'></div>`)
  memo.commands.setNodeSelection(0)
  memo.commands.updateAttributes('aiMeetingNote', { lang: 'de' })
  expect(memo.state.selection).toBeInstanceOf(NodeSelection)
})

test.each([
  ['cell', ['<table><tr><td>', '</td><td>b</td></tr></table>']],
  [
    'column',
    ['<div data-type="columns"><div data-type="column">', '</div><div data-type="column">b</div></div>'],
  ],
])('the next word stands in the %s from whose end a picture was deleted', async (_where, [before, after]) => {
  const memo = openMemo(`${before}<p>a</p><img src="/a.svg">${after}`)
  let image = 0
  memo.state.doc.descendants(({ type }, pos) => {
    if (type.name === 'image') image = pos
  })
  memo.chain().focus().setNodeSelection(image).run()
  await userEvent.keyboard('{Delete}x')
  expect(memo.state.doc.textBetween(0, memo.state.doc.content.size, ',')).toBe('ax,b')
})

test.each([
  ['{Delete}x', 'x|[b]|end'],
  ['{ControlOrMeta>}x{/ControlOrMeta}x', 'x|[b]|end'],
])('%s on the first of two pictures leaves the second alone', async (keys, expected) => {
  const memo = openMemo('<img src="/a" data-id="a"><img src="/b" data-id="b"><p>end</p>')
  memo.chain().focus().setNodeSelection(0).run()
  await userEvent.keyboard(keys)
  const drawn = memo.state.doc.children.map(({ textContent, attrs }) => textContent || `[${attrs.id}]`)
  expect(drawn.join('|')).toBe(expected)
})

test('an item that is moved out of its list leaves nothing behind, and stays selected', () => {
  const memo = openMemo('<ul><li><p>a</p></li><li><p>b</p></li></ul><p>end</p>')
  memo.commands.setNodeSelection(1)
  const { tr: transaction, schema, doc } = memo.state
  const item = doc.nodeAt(1)!
  transaction.delete(1, 1 + item.nodeSize)
  const end = transaction.doc.content.size
  transaction.insert(end, schema.nodes.bulletList.create(null, item))
  memo.view.dispatch(transaction.setSelection(NodeSelection.create(transaction.doc, end)))
  expect(memo.state.doc.children.map(({ textContent }) => textContent)).toEqual(['b', 'end', 'a'])
  expect(memo.state.selection.from).toBe(end)
})
