/*
 * Tries folding in a real browser, with clicks on the fold control and real keys, and compares
 * what is in sight afterwards. Single cases come first: the caret, keys around a folded heading,
 * storage and undo. Then a random test lets two people edit and fold one shared memo, and checks
 * after each act but a fold that no word went out of sight while still in the memo. Blocks are
 * addressed by index, which positionOf turns into a document position.
 */
import type { Editor } from '@tiptap/core'
import type { Node } from '@tiptap/pm/model'
import { ySyncPluginKey } from '@tiptap/y-tiptap'
import fc from 'fast-check'
import { afterEach, expect, test } from 'vitest'
import { cdp, userEvent } from 'vitest/browser'
import type * as Y from 'yjs'
import { randomRuns } from '../../../common/testing/randomRuns.ts'
import { openMemo, openSharedMemo } from '../../testing/testMemo.ts'
import { sections, seen } from '../../testing/testSections.ts'
import { asOneUndoStep } from '../yjs/asOneUndoStep.ts'
import { revealFoldedPos } from './revealFoldedPos.ts'
import { visiblePosForFolded } from './visiblePosForFolded.ts'

afterEach(() => {
  document.body.replaceChildren()
  // Folds are stored per docKey, so one test's folds would be loaded by a later memo with the same
  // key.
  localStorage.clear()
})

const controlOf = ({ view }: Editor, id: string) =>
  view.dom.querySelector<HTMLElement>(`[data-id="${id}"] .richkit-heading-fold`)

const click = (editor: Editor, id: string) => userEvent.click(controlOf(editor, id)!)

const caretIn = ({ state }: Editor) => state.selection.$head.parent.textContent

// Folding A hides B along with b, but B keeps its own fold: when A opens again, b stays hidden. D
// has nothing below it and so gets no control.
test('a section folds with all smaller ones in it, and those come back as they were', async () => {
  const editor = openMemo(sections('1 A', 'a', '2 B', 'b', '1 C', 'c', '1 D'))
  await click(editor, 'B')
  expect(seen(editor)).toEqual(['A', 'a', 'B', 'C', 'c', 'D'])
  await click(editor, 'A')
  expect(seen(editor)).toEqual(['A', 'C', 'c', 'D'])
  await click(editor, 'A')
  expect(seen(editor)).toEqual(['A', 'a', 'B', 'C', 'c', 'D'])
  expect(controlOf(editor, 'D')).toBeNull()
})

test('the caret never stays in what is hidden', async () => {
  const editor = openMemo(sections('1 A', 'a', 'b', '1 C', 'c', '1 D', 'd'))
  // Block 2 is the paragraph b, which begins at 6, so the caret stands at 7, inside what A is
  // about to hide.
  editor.commands.focus(positionOf(editor.state.doc, 2) + 1)
  await click(editor, 'A')
  expect([caretIn(editor), editor.isFocused]).toEqual(['A', true])
  // A single arrow key is enough to leave A, which shows that the caret was put behind its text
  // and not in front.
  await userEvent.keyboard('{ArrowRight}')
  expect(caretIn(editor)).toBe('C')
  await userEvent.keyboard('{ArrowLeft}')
  expect(caretIn(editor)).toBe('A')

  await click(editor, 'D')
  // This is the end of d, in the section just folded. A selection set by a command is moved out as
  // well, not only one that was there before the fold.
  editor.commands.setTextSelection(editor.state.doc.content.size - 1)
  expect(caretIn(editor)).toBe('D')
})

test('the caret goes behind a mention that ends a heading, and letters are kept there', async () => {
  const editor = openMemo('<h1>A <span data-type="mention" data-mention-id="zeng"></span></h1><p>a</p>')
  // The first arrow key crosses the letter a, the second goes from the paragraph to the end of the
  // heading, behind the mention.
  editor.commands.focus('end')
  await userEvent.keyboard('{ArrowLeft}{ArrowLeft}x')
  expect(editor.state.doc.toString()).toBe('doc(heading("A ", mention, "x"), paragraph("a"))')
})

test('a place in a folded section is shown on request; until then its heading stands for it', async () => {
  const editor = openMemo(sections('1 A', 'a', '2 B', 'b', 'c'))
  // The paragraph c starts at 12, so the place is 13. It lies in the section of B and, through B,
  // in that of A.
  const place = positionOf(editor.state.doc, 4) + 1
  expect(visiblePosForFolded(editor, place)).toBe(place)
  await click(editor, 'B')
  await click(editor, 'A')
  // With both folded, the outermost heading stands for the place: 1 is the start of A's text.
  // Opening only A would still leave c hidden under B, so revealing has to open both.
  expect(visiblePosForFolded(editor, place)).toBe(1)
  expect(revealFoldedPos(editor, place)).toBe(true)
  expect(seen(editor)).toEqual(['A', 'a', 'B', 'b', 'c'])
  for (const nowhere of [-1, Number.NaN, 1000]) expect(revealFoldedPos(editor, nowhere)).toBe(false)
})

test('what is folded stays so on this device, for each memo', async () => {
  const open = (docKey: string) => openMemo(sections('1 A', 'a', '1 B', 'b'), { docKey })
  const editor = open('one')
  await click(editor, 'B')
  editor.destroy()
  expect(seen(open('one'))).toEqual(['A', 'a', 'B'])
  expect(seen(open('two'))).toEqual(['A', 'a', 'B', 'b'])
})

test.each([
  ['Enter at its end goes on below the section', 'A|', '{Enter}x', ['A', 'x', 'C', 'c']],
  ['Enter in it opens the section', 'A|B', '{Enter}', ['A', 'B', 'a', 'b', 'C', 'c']],
  ['Backspace in an empty line below takes that line', 'A|', '{Enter}{Backspace}', ['A', 'C', 'c']],
  [
    'Backspace in an indented line below outdents it',
    'A|',
    '{Enter}{Tab}{Tab}{Backspace}x',
    ['A', 'x', 'C', 'c'],
  ],
  ['Backspace below takes back what typing made', 'A|', '{Enter}- {Backspace}', ['A', '- ', 'C', 'c']],
  ['Backspace at the start of what follows opens the section', '|C', '{Backspace}', ['A', 'a', 'bC', 'c']],
  ['Delete at its end, too', 'A|', '{Delete}', ['Aa', 'b', 'C', 'c']],
])('a folded heading: %s', async (_name, place, keys, expected) => {
  // The bar marks the caret and is taken out of the heading's text. The folded heading is always
  // the first block; in the row with C the caret goes into the heading after the section instead,
  // block 3, at 9 + 1 + 0 = 10.
  const heading = place.replace('|', '')
  const editor = openMemo(sections(`1 ${heading === 'C' ? 'A' : heading}`, 'a', 'b', '1 C', 'c'))
  await userEvent.click(editor.view.dom.querySelector('.richkit-heading-fold')!)
  const caret = positionOf(editor.state.doc, heading === 'C' ? 3 : 0) + 1 + place.indexOf('|')
  editor.commands.setTextSelection(caret)
  editor.view.focus()
  await userEvent.keyboard(keys)
  expect(seen(editor)).toEqual(expected)
})

test('a list begun below a folded one joins it in sight, and writing goes on in it', async () => {
  const editor = openMemo(`${sections('1 A')}<ul data-id="list"><li><p>a</p></li></ul>`)
  // The caret is set to the end of A before the click, and Enter then starts a line below the
  // folded section. The list typed there merges with the hidden one, which must come into sight,
  // or the person would be writing unseen.
  editor.commands.setTextSelection(2)
  await click(editor, 'A')
  editor.view.focus()
  await userEvent.keyboard('{Enter}- b')
  expect(seen(editor)).toEqual(['A', 'ab'])
})

test('what is shown below a folded section stays so when its last block comes twice', async () => {
  const { editors, synchronise } = openSharedMemo(2, sections('1 A', 'a'))
  const [anna, mei] = editors
  await click(anna, 'A')
  // This paragraph is written below the folded section and stays visible, although by the outline
  // it belongs to A.
  anna.commands.insertContentAt(anna.state.doc.content.size, '<p>b</p>')
  synchronise()
  // As after two people moved it at once. Mei's own editor would give the second one another id.
  const blocks = ySyncPluginKey.getState(mei.state)!.type
  // Block 1 is a, the last one of the folded section. It has to be cloned because a Yjs type that
  // is already in a document cannot be inserted a second time.
  blocks.push([(blocks.get(1) as Y.XmlElement).clone()])
  synchronise()
  expect(seen(anna)).toEqual(['A', 'b', 'a'])
})

test('a folded heading without an id takes in nothing when it gets one', async () => {
  const editor = openMemo('<h1>A</h1><p>a</p><h1>B</h1><p>b</p>')
  await userEvent.click(editor.view.dom.querySelector('.richkit-heading-fold')!)
  const { state, view } = editor
  // From 6 to 9 is the heading B. Without it the outline counts b to A's section, and the new
  // paragraph moves A from 0 to 2, so an id made of its position changes as well. Still b was in
  // sight before and must remain so.
  view.dispatch(state.tr.delete(6, 9).insert(0, state.schema.nodes.paragraph.create()))
  expect(seen(editor)).toContain('b')
})

test('undo shows what it changes', async () => {
  const [editor] = openSharedMemo(1, sections('1 A', 'a', '1 B')).editors
  // The text goes into a while the section is open. Undoing it later changes a hidden block, so
  // the section has to open.
  editor.commands.insertContentAt(positionOf(editor.state.doc, 1) + 1, 'new ')
  await click(editor, 'A')
  editor.commands.undo()
  expect(seen(editor)).toEqual(['A', 'a', 'B'])
})

test('whatever two people do, nothing that a person sees gets hidden unless that person folds it', () => {
  // By weight, half of the acts are edits, a quarter folds and a quarter exchanges. The numbers in
  // at and to are reduced by modulo later, so any of them fits a memo of any length.
  const act = fc.record({
    who: fc.nat(1),
    what: fc.oneof(
      { weight: 2, arbitrary: fc.constantFrom('type', 'split', 'join', 'rank', 'delete', 'move', 'undo') },
      { weight: 1, arbitrary: fc.constant('fold') },
      { weight: 1, arbitrary: fc.constant('exchange') },
    ),
    at: fc.nat(20),
    to: fc.nat(20),
  })
  fc.assert(
    fc.property(fc.array(act, { minLength: 5, maxLength: 30, size: 'max' }), acts => {
      // Every word is one letter, so that no edit can make another one of it.
      const { editors, copies, exchange } = openSharedMemo(
        2,
        sections('1 一', '二', '2 三', '四', '五', '1 六', '七', '2 八', '九'),
      )
      // New words start at U+5000, inside the range that wordsSeen looks for. With at most 30 acts
      // they end at U+501D and meet none of the nine words at the start.
      let nextWord = 0x5000
      for (const { who, what, at, to } of acts) {
        const editor = editors[who]
        // A word that two people moved at once stands twice, and either one may go.
        const twice: string[] = editor.state.doc.textContent.match(/(.)(?=.*\1)/g) ?? []
        const before = wordsSeen(editor).filter(word => !twice.includes(word))
        if (what === 'exchange') exchange(copies[who])
        else if (what === 'fold') {
          const controls = editor.view.dom.querySelectorAll<HTMLElement>('.richkit-heading-fold')
          // Without any control the index is NaN, and the optional call does nothing. The check
          // below is skipped, since a fold is meant to hide words.
          controls[at % controls.length]?.click()
          continue
        } else {
          asOneUndoStep(editor, () => edit(editor, what, at, to, String.fromCharCode(nextWord++)))
        }
        const now = wordsSeen(editor)
        const remaining = editor.state.doc.textContent
        // A word that was deleted is no longer in the text and does not count; one that is still
        // there but out of sight fails the test.
        expect(before.filter(word => remaining.includes(word) && !now.includes(word))).toEqual([])
      }
      // One test runs the property many times, while afterEach comes only once at its end.
      for (const editor of editors) editor.destroy()
    }),
    randomRuns(40),
  )
})

const wordsSeen = (editor: Editor): string[] =>
  seen(editor)
    .join('')
    .match(/[\u4e00-\u9fff]/g) ?? []

function edit(editor: Editor, what: string, at: number, to: number, word: string) {
  const { doc, tr: transaction } = editor.state
  const index = at % doc.childCount
  const block = doc.child(index)
  const start = positionOf(doc, index)
  // The caret can land at any offset in the block, its end included, hence the + 1 in the modulo.
  const caret = editor.chain().setTextSelection(start + 1 + (to % (block.content.size + 1)))
  if (what === 'type') caret.insertContent(word).run()
  if (what === 'split') caret.splitBlock().run()
  if (what === 'join')
    caret
      .setTextSelection(start + 1)
      .joinBackward()
      .run()
  // A remainder of 0 makes a paragraph, 1 to 3 a heading of that level.
  if (what === 'rank') caret.setNode(to % 4 ? 'heading' : 'paragraph', { level: to % 4 }).run()
  if (what === 'delete') editor.commands.deleteRange({ from: start, to: start + block.nodeSize })
  if (what === 'undo') editor.commands.undo()
  if (what === 'move' && doc.childCount > 1) {
    transaction.delete(start, start + block.nodeSize)
    // The target is counted in the document without the block. The old count as modulus makes the
    // end of the memo a possible target too.
    editor.view.dispatch(transaction.insert(positionOf(transaction.doc, to % doc.childCount), block))
  }
}

function positionOf(doc: Node, index: number): number {
  return doc.children.slice(0, index).reduce((position, block) => position + block.nodeSize, 0)
}

test('a finger right behind the text of a heading puts the caret there and folds nothing', async () => {
  await cdp().send('Emulation.setTouchEmulationEnabled', { enabled: true })
  const editor = openMemo(sections('1 A', 'a'))
  const text = document.createRange()
  text.selectNodeContents(editor.view.dom.querySelector('h1')!.firstChild!)
  // The text is measured, not the heading, whose box can reach far beyond its last letter.
  const { right, top, height } = text.getBoundingClientRect()
  const under = (distance: number) => document.elementFromPoint(right + distance, top + height / 2)
  expect([under(12)?.tagName, under(30)]).toEqual(['H1', controlOf(editor, 'A')])
  // The emulation belongs to the browser page and would otherwise last into later tests.
  await cdp().send('Emulation.setTouchEmulationEnabled', { enabled: false })
})
