import type { Editor } from '@tiptap/core'
import { createElement, createRef } from 'react'
import { afterEach, expect, test } from 'vitest'
import { userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { MemoContent } from '../../app/layout/MemoContent.tsx'
import { blurEditor } from '../../editing/focus/editorFocus.ts'
import { openMemo, openSharedMemo } from '../../testing/testMemo.ts'
import { dispatchCardToolbarAction, readCardToolbarActions } from '../cards/cardElement.ts'

afterEach(() => document.body.replaceChildren())

/** A memo that Anna and Mei have open, with a card at the given position. */
function openWithCard(content: string, position: number, type: string, attrs: object) {
  const { editors, synchronise } = openSharedMemo(2, content)
  const [anna, mei] = editors
  anna.commands.insertContentAt(position, { type, attrs: { ...attrs, id: 'A' } })
  synchronise()
  return { anna, mei, synchronise }
}

const editCaption = (memo: Editor) =>
  dispatchCardToolbarAction(
    memo.view.dom.querySelector('[data-id=A], [data-block-toolbar=codeDiagram]')!,
    'caption',
  )

test('a caption is offered while the memo can be edited', () => {
  const memo = openMemo()
  const types = ['image', 'video', 'mindMap']
  memo.commands.setContent(types.map(type => ({ type })))
  const offering = () =>
    types.filter(type => readCardToolbarActions(memo.view.dom.querySelector(`.node-${type}`)!).has('caption'))
  expect(offering()).toEqual(types)
  memo.setEditable(false)
  expect(offering()).toEqual([])
})

test('what was written when the memo stopped being editable is kept as soon as it is again', async () => {
  const memo = openMemo()
  memo.commands.setContent([{ type: 'image', attrs: { src: 'data:,', desc: 'old' } }, { type: 'paragraph' }])
  const field = memo.view.dom.querySelector<HTMLTextAreaElement>('.block-caption')!
  field.focus()
  field.value = 'new'
  field.dispatchEvent(new InputEvent('input'))
  memo.setEditable(false)
  field.blur()
  await null
  expect(memo.state.doc.firstChild!.attrs.desc).toBe('old')
  memo.setEditable(true)
  expect(memo.state.doc.firstChild!.attrs.desc).toBe('new')
})

test('the app ends the writing in a caption, too', () => {
  const memo = openMemo()
  memo.commands.setContent({ type: 'image', attrs: { src: 'data:,', desc: 'old' } })
  memo.view.dom.querySelector<HTMLTextAreaElement>('.block-caption')!.focus()
  blurEditor(memo)
  expect(document.activeElement).toBe(document.body)
})

test.each([
  ['image', { src: 'data:,', reuploadStatus: 'done' }, { align: 'right' }],
  ['video', { url: 'https://files.orvik.com/a.mp4' }, { fileName: 'renamed' }],
  ['mindMap', {}, { nodeCount: 2 }],
])(
  'the caption of one %s never lands on another that a colleague puts before it',
  async (type, attrs, changed) => {
    const { anna, mei, synchronise } = openWithCard('<p>above</p><p>below</p>', 7, type, attrs)
    editCaption(anna)
    await userEvent.keyboard('for A')
    mei.commands.command(({ tr, state }) => {
      for (const [name, value] of Object.entries(changed)) tr.setNodeAttribute(7, name, value)
      return Boolean(tr.insert(7, state.schema.nodes[type].create({ ...attrs, id: 'B' })))
    })
    synchronise()
    await userEvent.keyboard(' alone{Escape}')
    expect(anna.view.hasFocus()).toBe(true)
    const captions = (memo: Editor) =>
      memo
        .getJSON()
        .content!.flatMap(node => (node.type === type ? [[node.attrs!.id, node.attrs!.desc]] : []))
    await expect
      .poll(() => captions(anna))
      .toEqual([
        ['B', null],
        ['A', 'for A alone'],
      ])
  },
)

test('two people write one caption, and one of them moves its picture, which leaves the caret in the caption', async () => {
  const picture = { src: 'data:,', desc: 'cap' }
  const { anna, mei, synchronise } = openWithCard('<p>one</p><p>two</p><p>three</p>', 5, 'image', picture)
  editCaption(anna)
  await userEvent.keyboard(' by Anna')
  mei.commands.command(({ tr }) => Boolean(tr.setNodeAttribute(5, 'desc', 'Our cap')))
  synchronise()
  await userEvent.keyboard('{ArrowLeft}')
  mei.commands.command(({ tr }) => {
    const picture = tr.doc.nodeAt(5)!
    return Boolean(tr.delete(5, 6).insert(tr.doc.content.size, picture))
  })
  synchronise()
  await null
  await userEvent.keyboard('n{Escape}')
  synchronise()
  await expect.poll(() => anna.state.doc.lastChild!.attrs.desc).toBe('Our cap by Annna')
})

test('the caret stays in the caption of a diagram that a colleague moves out of sight', async () => {
  const lines = `<p>one</p>${'<p>two</p>'.repeat(300)}`
  const { anna, mei, synchronise } = openWithCard(lines, 5, 'codeDiagram', { desc: 'cap' })
  await render(createElement(MemoContent, { editor: anna, ref: createRef() }))
  anna.view.dom.scrollIntoView()
  await expect.poll(() => anna.view.dom.querySelector('.block-caption')).not.toBeNull()
  editCaption(anna)
  await userEvent.keyboard(' by')
  mei.commands.command(({ tr }) => {
    const diagram = tr.doc.nodeAt(5)!
    return Boolean(tr.delete(5, 6).insert(tr.doc.content.size, diagram))
  })
  synchronise()
  await expect.poll(() => document.activeElement?.className).toBe('block-caption')
  await userEvent.keyboard(' Anna{Escape}')
  await expect.poll(() => anna.state.doc.lastChild!.attrs.desc).toBe('cap by Anna')
})

test('a picture that a colleague cuts comes back with the words that were being written below it', async () => {
  const { anna, mei, synchronise } = openWithCard('<p>one</p><p>two</p>', 5, 'image', { src: 'data:,' })
  editCaption(anna)
  await userEvent.keyboard('The mill')
  mei.commands.deleteRange({ from: 5, to: 6 })
  synchronise()
  await null
  mei.commands.undo()
  synchronise()
  await userEvent.keyboard(' in May{Escape}')
  await expect.poll(() => anna.state.doc.child(1).attrs.desc).toBe('The mill in May')
})

test.each([
  ['both begin it', null, 'The old mill', 'Taken in May', 'Taken in May The old mill'],
  ['both add to it', 'The mill', 'The mill, painted', 'The old mill', 'The old mill, painted'],
  ['both write it anew', 'mill', 'A house', 'My home', 'My home A house'],
  ['both replace a word', 'The old mill', 'The nice mill', 'The new mill', 'The new nice mill'],
  ['one deletes what the other changes', 'The old mill', 'The mill', 'The older mill', 'The older mill'],
])('two people write one caption at once: %s', async (_what, before, mine, theirs, merged) => {
  const picture = { src: 'data:,', desc: before }
  const { anna, mei, synchronise } = openWithCard('<p></p>', 0, 'image', picture)
  editCaption(anna)
  await userEvent.fill(anna.view.dom.querySelector('textarea')!, mine)
  mei.commands.command(({ tr }) => Boolean(tr.setNodeAttribute(0, 'desc', theirs)))
  synchronise()
  await userEvent.keyboard('{Escape}')
  await expect.poll(() => anna.state.doc.firstChild!.attrs.desc).toBe(merged)
})

test('two people save one caption at once: the words that Yjs drops come back', async () => {
  const picture = { src: 'data:,', desc: 'The mill' }
  const { anna, mei, synchronise } = openWithCard('<p></p>', 0, 'image', picture)
  editCaption(mei)
  await userEvent.keyboard(' in May{Escape}')
  await expect.poll(() => mei.state.doc.firstChild!.attrs.desc).toBe('The mill in May')
  anna.commands.command(({ tr }) => Boolean(tr.setNodeAttribute(0, 'desc', 'The old mill')))
  synchronise()
  await null
  synchronise()
  for (const memo of [anna, mei]) expect(memo.state.doc.firstChild!.attrs.desc).toBe('The old mill in May')
  mei.commands.undo()
  expect(mei.state.doc.firstChild!.attrs.desc).toBe('The old mill')
})

test('somebody saves a caption twice while a colleague who has changed it is offline', async () => {
  const picture = { src: 'data:,', desc: 'The mill' }
  const { anna, mei, synchronise } = openWithCard('<p></p>', 0, 'image', picture)
  for (const words of [' in May', ', painted']) {
    editCaption(mei)
    await userEvent.keyboard(`${words}{Escape}`)
    await expect.poll(() => mei.state.doc.firstChild!.attrs.desc).toContain(words)
  }
  anna.commands.command(({ tr }) => Boolean(tr.setNodeAttribute(0, 'desc', 'The old mill')))
  synchronise()
  await null
  synchronise()
  for (const memo of [anna, mei])
    expect(memo.state.doc.firstChild!.attrs.desc).toBe('The old mill in May, painted')
})
