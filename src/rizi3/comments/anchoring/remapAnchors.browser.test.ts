import type { Editor } from '@tiptap/core'
import fc from 'fast-check'
import { afterEach, expect, test } from 'vitest'
import { randomRuns } from '../../../common/testing/randomRuns.ts'
import { resolveAnchorRanges } from '../../collab/anchors/anchorParts.ts'
import { createCommentAnchor } from '../../collab/anchors/commentAnchor.ts'
import { asOneUndoStep } from '../../editing/yjs/asOneUndoStep.ts'
import { openSharedMemo } from '../../testing/testMemo.ts'
import type { AnchoredThread, AnchorUpdate } from './anchorHistory.ts'
import { remapAnchors } from './remapAnchors.ts'

afterEach(() => document.body.replaceChildren())

/** Every word of these memos is one letter that stands nowhere else. */
const LINES = ['abcdef', 'ghijkl', 'mnopqr', 'stuvwx']
const MEMO = LINES.map((line, at) => `<p data-id="${at}">${line}</p>`).join('')
const TYPED = 0x4e00

const EDITS = ['type', 'delete', 'split', 'join', 'convert', 'quote', 'move'] as const
type Edit = (typeof EDITS)[number] | 'undo' | 'redo'

interface Step {
  person: number
  edit: Edit
  place: number
  target: number
}

function apply(editor: Editor, { edit, place, target }: Step, letter: string) {
  const { state, view, commands } = editor
  const { doc } = state
  const places: number[] = []
  doc.descendants((node, position) => {
    for (let at = 0; node.isTextblock && at <= node.content.size; at++) places.push(position + 1 + at)
  })
  const at = places[place % places.length]
  const $at = doc.resolve(at)
  if (edit === 'type') view.dispatch(state.tr.insertText(letter, at))
  if (edit === 'delete' && $at.nodeAfter) view.dispatch(state.tr.delete(at, at + 1))
  if (edit === 'split') editor.chain().setTextSelection(at).splitBlock().run()
  if (edit === 'join') editor.chain().setTextSelection($at.start()).joinBackward().run()
  if (edit === 'convert') editor.chain().setTextSelection(at).toggleHeading({ level: 2 }).run()
  if (edit === 'quote') editor.chain().setTextSelection(at).toggleBlockquote().run()
  if (edit === 'undo') commands.undo()
  if (edit === 'redo') commands.redo()
  if (edit === 'move') {
    const taken = state.tr.delete($at.before(1), $at.after(1))
    const gaps = [0]
    taken.doc.forEach((child, position) => void gaps.push(position + child.nodeSize))
    view.dispatch(taken.insert(gaps[target % gaps.length], $at.node(1)).setMeta('uiEvent', 'drop'))
  }
}

const lettersIn = ({ state: { doc } }: Editor, from = 0, to = doc.content.size) => [
  ...doc.textBetween(from, to),
]

/** People with one comment thread, which the server keeps for them. */
function openWithThread(people: number, from: number, to: number) {
  const memo = openSharedMemo(people, MEMO)
  const [first] = memo.editors
  const commented = lettersIn(first, from, to)
  const thread: AnchoredThread = {
    id: 'thread',
    anchor: createCommentAnchor(first, from, to)!,
    anchorText: first.state.doc.textBetween(from, to, ' '),
  }
  const threads = memo.editors.map(() => thread)
  let onServer = thread
  const anchors = memo.editors.map((editor, person) =>
    remapAnchors(editor, {
      threads: () => [threads[person]],
      reanchor([{ anchor, anchorText }]: AnchorUpdate[]) {
        threads[person] = onServer = { ...thread, anchor, anchorText }
      },
    }),
  )
  return {
    ...memo,
    commented,

    covered: (person: number) =>
      resolveAnchorRanges(memo.editors[person], threads[person].anchor).map(({ from, to }) =>
        lettersIn(memo.editors[person], from, to),
      ),
    blocks(person: number) {
      const { doc } = memo.editors[person].state
      const ranges = resolveAnchorRanges(memo.editors[person], threads[person].anchor)
      return new Set(ranges.flatMap(({ from, to }) => [doc.resolve(from).index(0), doc.resolve(to).index(0)]))
        .size
    },
    synchronise() {
      memo.synchronise()
      threads.fill(onServer)
      for (const { locate } of anchors) locate()
    },
    end() {
      for (const { end } of anchors) end()
      for (const editor of memo.editors) editor.destroy()
      document.body.replaceChildren()
    },
  }
}

const anywhere = fc.noBias(fc.nat(999))
const stepsOf = (people: number, edits: readonly Edit[]) =>
  fc.array(
    fc.record({
      person: fc.nat(people - 1),
      edit: fc.constantFrom(...edits),
      place: anywhere,
      target: anywhere,
    }),
    { minLength: 3, maxLength: 25, size: 'max' },
  )
const range = fc.record({ line: fc.nat(3), start: fc.nat(5), length: fc.integer({ min: 1, max: 6 }) })

test.each([
  ['one person edits, undoes and redoes', 1, [...EDITS, 'undo', 'redo'] as Edit[]],
  ['two people edit in turns', 2, EDITS],
])('a thread stays on its words while %s', (_what, people, edits) => {
  fc.assert(
    fc.property(stepsOf(people, edits), range, (steps, { line, start, length }) => {
      const from = line * 8 + 1 + start
      const memo = openWithThread(people, from, Math.min(from + length, line * 8 + 7))
      const others = LINES.join('')
        .split('')
        .filter(letter => !memo.commented.includes(letter))
      steps.forEach((step, at) => {
        const editor = memo.editors[step.person]
        // A thread over several blocks leaves behind what is dragged away.
        if (step.edit === 'move' && memo.blocks(step.person) > 1) return
        asOneUndoStep(editor, () => apply(editor, step, String.fromCharCode(TYPED + at)))
        memo.synchronise()
        for (let person = 0; person < people; person++) {
          const covered = memo.covered(person).flat()
          const remaining = lettersIn(memo.editors[person])
          expect(covered.filter(letter => others.includes(letter))).toEqual([])
          const expected = memo.commented.filter(letter => remaining.includes(letter))
          expect(covered.filter(letter => memo.commented.includes(letter)).sort()).toEqual(expected)
        }
      })
      memo.end()
    }),
    randomRuns(60),
  )
})

test('edits that cross can cost a thread its words, but never bring it to others', () => {
  fc.assert(
    fc.property(
      stepsOf(2, EDITS),
      fc.array(fc.boolean()),
      range,
      (steps, meetings, { line, start, length }) => {
        const from = line * 8 + 1 + start
        const memo = openWithThread(2, from, Math.min(from + length, line * 8 + 7))
        const others = [...LINES.join('')].filter(letter => !LINES[line].includes(letter))
        steps.forEach((step, at) => {
          // What is joined to the commented line belongs to it.
          if (step.edit === 'join') return
          asOneUndoStep(memo.editors[step.person], () =>
            apply(memo.editors[step.person], step, String.fromCharCode(TYPED + at)),
          )
          if (meetings[at]) memo.synchronise()
        })
        memo.synchronise()
        const [anna, mei] = [0, 1].map(person => memo.covered(person).flat())
        expect(anna).toEqual(mei)
        // Blocks may come to stand between the two halves of a thread that was split.
        if (memo.blocks(0) <= 1) expect(anna.filter(letter => others.includes(letter))).toEqual([])
        memo.end()
      },
    ),
    randomRuns(60),
  )
})
