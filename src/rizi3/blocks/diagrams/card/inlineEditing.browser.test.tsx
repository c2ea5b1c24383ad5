import { createRef } from 'react'
import { afterEach, expect, test } from 'vitest'
import { userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { MemoContent } from '../../../app/layout/MemoContent.tsx'
import { openSharedMemo } from '../../../testing/testMemo.ts'
import { dispatchCardToolbarAction } from '../../cards/cardElement.ts'
import { readCodeDiagramSidecar, writeCodeDiagramSidecar } from '../source/sidecar.ts'
import { useInlineDiagram } from './inlineDiagram.ts'

afterEach(() => {
  useInlineDiagram.setState({ id: null })
  document.body.replaceChildren()
})

/** Two people's copies of a memo with one diagram, whose source is open in the first one's card. */
async function openSource(src: string) {
  const { editors, copies, synchronise } = openSharedMemo(2, '<p></p>')
  const [memo] = editors
  // A language without a picture.
  memo.commands.insertCodeDiagram({ src, languageType: 'plantuml' })
  const { id } = memo.state.doc.children.find(({ type }) => type.name === 'codeDiagram')!.attrs
  await render(<MemoContent editor={memo} ref={createRef()} />)
  await expect.poll(() => readCodeDiagramSidecar(copies[0], id)?.src).toBe(src)
  synchronise()
  useInlineDiagram.setState({ id })
  const field = () => memo.view.dom.querySelector('textarea')!
  await expect.poll(field).not.toBeNull()
  field().focus()
  return {
    memo,
    field,
    synchronise,
    sourceOf: (person: number) => readCodeDiagramSidecar(copies[person], id)?.src,
    type(text: string) {
      field().setRangeText(text, field().selectionStart, field().selectionEnd, 'end')
      field().dispatchEvent(new InputEvent('input', { bubbles: true }))
    },
    colleagueWrites(src: string) {
      writeCodeDiagramSidecar(copies[1], id, { src, languageType: 'plantuml', lastEditTime: 2 })
      synchronise()
    },
    colleagueMovesIt() {
      const { tr, doc } = editors[1].state
      const diagram = doc.firstChild!
      editors[1].view.dispatch(tr.delete(0, diagram.nodeSize).insert(tr.doc.content.size, diagram))
      synchronise()
    },
    saveAndExit() {
      field().closest('.diagram-card')!.querySelector('button')!.click()
      synchronise()
    },
  }
}

test('a key pressed right after a colleague’s change takes nothing of it back', async () => {
  const { field, type, colleagueWrites, saveAndExit, sourceOf } = await openSource('A')
  field().setSelectionRange(0, 0)
  colleagueWrites('A theirs')
  // Chromium handles key presses before most other tasks, but never before a microtask.
  for (let turn = 0; turn < 100; turn++) await null
  type('m')
  type('y ')
  expect(field().value).toBe('my A theirs')
  expect(field().selectionStart).toBe(3)
  saveAndExit()
  expect([0, 1].map(sourceOf)).toEqual(['my A theirs', 'my A theirs'])
})

test('writing goes on in a source that a colleague moves', async () => {
  const { field, colleagueMovesIt, saveAndExit, sourceOf } = await openSource('A B')
  const before = field()
  before.setSelectionRange(1, 1)
  await userEvent.keyboard('n')
  colleagueMovesIt()
  await expect.poll(() => field() !== before && document.activeElement === field()).toBe(true)
  await userEvent.keyboard('na')
  saveAndExit()
  expect([0, 1].map(sourceOf)).toEqual(['Anna B', 'Anna B'])
})

test('the field stays while the memo can’t be edited', async () => {
  const { memo, field, type, colleagueWrites, saveAndExit, sourceOf } = await openSource('A')
  const before = field()
  before.setSelectionRange(1, 1)
  type(' mine')
  memo.setEditable(false)
  await expect.poll(() => field().readOnly).toBe(true)
  colleagueWrites('theirs A')
  memo.setEditable(true)
  await expect.poll(() => field().readOnly).toBe(false)
  expect(field()).toBe(before)
  expect(document.activeElement).toBe(before)
  type('!')
  saveAndExit()
  expect(sourceOf(1)).toBe('theirs A mine!')
})

test('who opens a source writes in it, and goes on behind the diagram afterwards', async () => {
  const { memo, field, sourceOf, saveAndExit, synchronise } = await openSource('A')
  saveAndExit()
  await expect.poll(field).toBeNull()
  const card = memo.view.dom.querySelector('.diagram-block')!
  memo.view.focus()
  await expect.poll(() => card.getAttribute('data-block-toolbar-actions')).toContain('edit')
  dispatchCardToolbarAction(card, 'edit')
  await expect.poll(field).not.toBeNull()
  await userEvent.keyboard('new {Escape}below')
  synchronise()
  expect(sourceOf(1)).toContain('new ')
  expect(memo.state.doc.children.map(block => block.textContent || block.type.name)).toEqual([
    'codeDiagram',
    'below',
  ])
})
