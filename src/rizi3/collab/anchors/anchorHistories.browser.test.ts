import type { Editor } from '@tiptap/core'
import type { Node } from '@tiptap/pm/model'
import fc from 'fast-check'
import { afterEach, test } from 'vitest'
import { randomRuns } from '../../../common/testing/randomRuns.ts'
import { asOneUndoStep } from '../../editing/yjs/asOneUndoStep.ts'
import { moveBlock, positionsInLines } from '../../testing/randomEdits.ts'
import { openSharedMemo } from '../../testing/testMemo.ts'
import { resolveAnchorRanges } from './anchorParts.ts'
import { type CommentAnchor, createCommentAnchor } from './commentAnchor.ts'

afterEach(() => document.body.replaceChildren())

/** Every word of these memos is one letter that stands nowhere else. */
const LINES = ['abcdef', 'ghijkl', 'mnopqr', 'stuvwx']
const MEMO = LINES.map((line, at) => `<p data-id="${at}">${line}</p>`).join('')
const WRITTEN_LATER = 0x4e00

/** What one of the people does. Both places count through the memo, from the beginning again after its end. */
type Deed = { person: number; what: (typeof DEEDS)[number]; place: number; target: number }
const DEEDS = ['type', 'delete', 'split', 'join', 'move', 'undo', 'exchange', 'meet'] as const

function act({ commands, state, view }: Editor, { what, place, target }: Deed, letter: string) {
  const { doc } = state
  const places = positionsInLines(doc)
  const at = places[place % places.length]
  const $at = doc.resolve(at)
  if (what === 'type') view.dispatch(state.tr.insertText(letter, at))
  if (what === 'delete' && $at.nodeAfter) view.dispatch(state.tr.delete(at, at + 1))
  if (what === 'split') view.dispatch(state.tr.split(at))
  if (what === 'join' && $at.index(0) > 0) view.dispatch(state.tr.join($at.before(1)))
  if (what === 'undo') commands.undo()
  if (what === 'move') view.dispatch(moveBlock(state, at, target))
}

const lettersIn = (doc: Node, from = 0, to = doc.content.size) => [...doc.textBetween(from, to)]

function covered(editor: Editor, anchor: CommentAnchor): string[] {
  return resolveAnchorRanges(editor, anchor).flatMap(({ from, to }) => lettersIn(editor.state.doc, from, to))
}

/** Joins that cross an undo can bring a line to another place, as a move does. */
function isInFirstOrder(doc: Node): boolean {
  const letters = lettersIn(doc).filter(letter => letter.charCodeAt(0) < WRITTEN_LATER)
  return letters.join() === [...letters].sort().join()
}

const anywhere = fc.noBias(fc.nat(999))
const deed = fc.record({
  person: fc.nat(2),
  what: fc.constantFrom(...DEEDS),
  place: anywhere,
  target: anywhere,
})
const edge = fc.noBias(fc.record({ line: fc.nat(3), at: fc.nat(6) }))

test('whatever several people do at once, a comment never comes to stand on other words', () => {
  fc.assert(
    fc.property(
      fc.array(deed, { minLength: 5, maxLength: 25, size: 'max' }),
      edge,
      edge,
      (deeds, ...edges) => {
        const { editors, copies, exchange, synchronise } = openSharedMemo(3, MEMO)
        const [{ state }] = editors
        const [from, to] = edges.map(({ line, at }) => line * 8 + 1 + at).sort((one, other) => one - other)
        const own = lettersIn(state.doc, from, to)
        if (!own.length) return
        const anchor = createCommentAnchor(editors[0], from, to)!
        const isOneLine = edges[0].line === edges[1].line
        // The rest of its own first and last line may come to it when these are split.
        const others = LINES.filter(line => isOneLine || !own.some(letter => line.includes(letter)))
          .flatMap(line => [...line])
          .filter(letter => !own.includes(letter))
        const isLineKept = deeds.every(({ what }) => ['type', 'delete', 'exchange', 'meet'].includes(what))

        deeds.forEach((each, at) => {
          // What is moved into the middle of a comment over several lines belongs to it.
          if (each.what === 'move' && !isOneLine) return
          if (each.what === 'meet') synchronise()
          else if (each.what === 'exchange') exchange(copies[each.person])
          else {
            const editor = editors[each.person]
            asOneUndoStep(editor, () => act(editor, each, String.fromCharCode(WRITTEN_LATER + at)))
          }
          for (const editor of editors) {
            if (!isOneLine && !isInFirstOrder(editor.state.doc)) continue
            const now = covered(editor, anchor)
            const stolen = now.filter(letter => others.includes(letter))
            if (stolen.length) throw new Error(`"${own.join('')}" came to stand on "${stolen.join('')}"`)
            if (!isLineKept) continue
            const lost = own.filter(
              letter => !now.includes(letter) && lettersIn(editor.state.doc).includes(letter),
            )
            if (lost.length) throw new Error(`"${own.join('')}" lost "${lost.join('')}"`)
          }
        })
        for (const editor of editors) editor.destroy()
        document.body.replaceChildren()
      },
    ),
    randomRuns(40),
  )
})
