/*
 * Plays section drags between two synchronised editors. In a typical test the first person folds A
 * and picks it up, something changes while the drag goes on, and after a drop the row of blocks is
 * compared. The drag is made by hand, so pickUp sets view.dragging itself, as ProseMirror does at
 * dragstart.
 */
import type { Editor } from '@tiptap/core'
import { afterEach, expect, test } from 'vitest'
import { openSharedMemo } from '../../testing/testMemo.ts'
import { sections } from '../../testing/testSections.ts'
import { foldPluginKey, getFoldState } from './foldState.ts'
import { finishSectionDrag, startSectionDrag } from './sectionDrag.ts'

afterEach(() => {
  document.body.replaceChildren()
})

const MEMO = `${sections('1 A', 'a', 'b', '1 C', 'c', '1 D', 'd')}<blockquote><p>q</p></blockquote>`

/** Two people in one memo; the first one has folded A and picked it up by its heading. */
function pickUp() {
  const memo = openSharedMemo(2, MEMO)
  const [{ view }] = memo.editors
  view.dispatch(view.state.tr.setMeta(foldPluginKey, { type: 'toggle', id: 'A' }))
  const { from, to } = startSectionDrag(memo.editors[0], 0)!
  // The slice is cut at this moment, so it lacks whatever the other person writes before the drop.
  view.dragging = { slice: view.state.doc.slice(from, to), move: true }
  return memo
}

/** Drops what is dragged at the end of the block with this text. */
function dropAtEndOf({ view }: Editor, text: string, dataTransfer = new DataTransfer()) {
  const block = [...view.dom.querySelectorAll('h1,p')].find(each => each.textContent === text)!
  const { right, top, height } = block.getBoundingClientRect()
  const place = { clientX: right - 5, clientY: top + height / 2 }
  view.dom.dispatchEvent(new DragEvent('drop', { ...place, dataTransfer, bubbles: true, cancelable: true }))
  document.dispatchEvent(new DragEvent('dragend'))
}

/** The blocks of a memo, hidden ones in brackets. */
const blocks = ({ view }: Editor) =>
  [...view.dom.children]
    .map(block => (block.getClientRects().length ? block.textContent : `(${block.textContent})`))
    .join(' ')

const write = (editor: Editor, into: string, text: string) =>
  editor.state.doc.descendants((node, position) => {
    // The position is in front of the block, so + 2 is behind its first letter and A becomes A!.
    // The walk goes over the document as it was, which works while a single block has this text.
    if (node.isTextblock && node.textContent === into) editor.commands.insertContentAt(position + 2, text)
  })

test('a folded section moves as a whole, with what others write in it meanwhile, and stays folded', () => {
  const { editors, synchronise } = pickUp()
  write(editors[1], 'A', '!')
  write(editors[1], 'b', '!')
  write(editors[1], 'c', '!')
  synchronise()
  expect(blocks(editors[0])).toBe('A! (a) (b!) C c! D d q')
  dropAtEndOf(editors[0], 'c!')
  expect(blocks(editors[0])).toBe('C c! A! (a) (b!) D d q')
  expect(editors[0].state.selection.$head.parent.textContent).toBe('A!')
  expect(getFoldState(editors[0].state)!.drag).toBeNull()
  // One undo takes back the whole move, and the other person's words stay.
  editors[0].commands.undo()
  expect(editors[0].state.doc.textContent).toBe('A!ab!Cc!Ddq')
})

// Once folded, D hides d and the quote, so the section lands behind q. Inside the quote A is no
// longer a top-level heading and cannot be folded; the quote's text then reads as one piece, qAab.
test.each([
  ['below another folded heading it stands behind that section', 'D', 'C c D (d) (q) A (a) (b)'],
  ['inside a quote it is open', 'q', 'C c D d qAab'],
  ['on itself it stays', 'A', 'A (a) (b) C c D d q'],
])('%s', (_where, target, expected) => {
  const { editors } = pickUp()
  if (target === 'D')
    editors[0].view.dispatch(editors[0].state.tr.setMeta(foldPluginKey, { type: 'toggle', id: 'D' }))
  dropAtEndOf(editors[0], target)
  expect(blocks(editors[0])).toBe(expected)
})

// The drag is still in the state when the file arrives, yet A must stay in place. Joined by
// spaces, the two empty blocks give three spaces between c and D.
test('nothing but the drop of the section moves it', () => {
  const { editors, synchronise } = pickUp()
  write(editors[1], 'A', '!')
  synchronise()
  // The drag was given up unnoticed, and now a file comes from outside.
  const files = new DataTransfer()
  files.items.add(new File(['x'], 'x.txt'))
  dropAtEndOf(editors[0], 'c', files)
  // The empty blocks are the file's placeholder and the line below it.
  expect(blocks(editors[0])).toBe('A! (a) (b) C c   D d q')
})

test('a heading that somebody deleted or turned into text takes no other words with it', () => {
  const { editors, synchronise } = pickUp()
  // Position 1 is inside A. As a paragraph it has no section, so a and b come into sight and A
  // moves alone.
  editors[1].chain().setTextSelection(1).setParagraph().run()
  synchronise()
  dropAtEndOf(editors[0], 'c')
  expect(blocks(editors[0])).toBe('a b C c A D d q')

  const second = pickUp()
  // From 0 to 3 is the whole heading A; with it gone the drop brings nothing back.
  second.editors[1].commands.deleteRange({ from: 0, to: 3 })
  second.synchronise()
  dropAtEndOf(second.editors[0], 'c')
  expect(blocks(second.editors[0])).toBe('a b C c D d q')
})

test('only a folded heading is dragged with its section', () => {
  const { editors } = pickUp()
  finishSectionDrag(editors[0])
  expect(getFoldState(editors[0].state)!.drag).toBeNull()
  // 9 is the heading C, which is not folded, and 12 the paragraph c; the other two are no places
  // in the memo.
  for (const position of [9, 12, -1, Number.NaN]) expect(startSectionDrag(editors[0], position)).toBeNull()
  expect(startSectionDrag(null, 0)).toBeNull()
})
