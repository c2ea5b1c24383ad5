import type { Editor } from '@tiptap/core'
import { afterEach, expect, test } from 'vitest'
import { resolveAnchorRanges } from '../../collab/anchors/anchorParts.ts'
import { type CommentAnchor, createCommentAnchor } from '../../collab/anchors/commentAnchor.ts'
import { createSelectionCommentAnchor } from '../../collab/anchors/selectionAnchor.ts'
import { asOneUndoStep } from '../../editing/yjs/asOneUndoStep.ts'
import { useEditorStore } from '../../shell/editorStore.ts'
import { openSharedMemo } from '../../testing/testMemo.ts'
import { commentDrafts } from './commentDrafts.ts'
import type { CommentThread } from './commentRecords.ts'
import { keepCommentsCurrent } from './keepCommentsCurrent.ts'
import { beginPendingComment, endPendingComments, getPendingComments } from './pendingComment.ts'
import { useSelectComments } from './selectComments.ts'

afterEach(() => document.body.replaceChildren())

function splitAt(editor: Editor, words: string) {
  let place = 0
  editor.state.doc.descendants((node, position) => {
    const at = node.text?.indexOf(words) ?? -1
    if (at >= 0) place ||= position + at
  })
  editor.chain().setTextSelection(place).splitBlock().run()
}

test.each([
  ['words', 1, 4, (mei: Editor) => mei.chain().setTextSelection(1).toggleOrderedList().run()],
  [
    'a card',
    5,
    6,
    (mei: Editor) => mei.view.dispatch(mei.state.tr.delete(5, 6).insert(15, mei.state.doc.child(1))),
  ],
])(
  'a comment that the native app sends as it began comes to %s that a colleague has moved since',
  (_what, from, to, move) => {
    const { editors, synchronise } = openSharedMemo(
      2,
      '<p data-id="a">one</p><img src="data:," data-id="card"><p data-id="b">two</p><p data-id="c">six</p>',
    )
    const [anna, mei] = editors
    const end = keepCommentsCurrent(anna)
    const commented = (anchor: CommentAnchor) =>
      resolveAnchorRanges(anna, anchor).map(({ from, to }) =>
        anna.state.doc.slice(from, to).content.toString(),
      )
    const anchor = createSelectionCommentAnchor(anna, { from, to })!
    const before = commented(anchor)
    beginPendingComment({ anchor, anchorText: 'one' })
    move(mei)
    synchronise()
    expect(commented(anchor)).toEqual([])
    endPendingComments()
    useSelectComments.setState({ threads: [{ id: 'sent', anchor, comments: [{}] } as CommentThread] })
    expect(commented(useSelectComments.getState().threads[0].anchor)).toEqual(before)
    end()
    for (const editor of editors) editor.destroy()
  },
)

test('a comment being written stays on all its words while a colleague splits and joins them', () => {
  const { editors, synchronise } = openSharedMemo(2, '<p>red apple pie</p><p>apple</p>')
  const [anna, mei] = editors
  const end = keepCommentsCurrent(anna)
  const from = 1 + 'red '.length
  const anchor = createCommentAnchor(anna, from, from + 'apple'.length)!
  beginPendingComment({ anchor, anchorText: 'apple' })

  const commented = () =>
    resolveAnchorRanges(anna, getPendingComments()[0].anchor).map(({ from, to }) =>
      anna.state.doc.textBetween(from, to, '|'),
    )
  const edits: [edit: () => void, commented: string][] = [
    [() => splitAt(mei, 'ple pie'), 'ap|ple'],
    [() => splitAt(mei, 'ap'), 'ap|ple'],
    [() => mei.commands.undo(), 'ap|ple'],
    [() => mei.commands.undo(), 'apple'],
    [() => splitAt(mei, 'e pie'), 'appl|e'],
    [() => mei.commands.joinBackward(), 'apple'],
    [() => mei.commands.toggleHeading({ level: 2 }), 'apple'],
    [() => mei.commands.insertContentAt(1 + 'red ap'.length, 'ri'), 'apriple'],
    [() => mei.commands.toggleOrderedList(), 'apriple'],
    [() => mei.commands.deleteRange({ from: 3 + 'red apri'.length, to: 3 + 'red apriple'.length }), 'apri'],
    [() => mei.commands.toggleOrderedList(), 'apri'],
  ]
  for (const [edit, expected] of edits) {
    asOneUndoStep(mei, edit)
    synchronise()
    expect(commented().join('|')).toBe(expected)
  }
  end()
  for (const editor of editors) editor.destroy()
})

test('a half-written comment waits in its memo while the page shows another one', () => {
  const { editors } = openSharedMemo(1, '<p>one</p>')
  const [anna] = editors
  const open = (docLocalId: string) => {
    useEditorStore.setState({ docLocalId })
    return keepCommentsCurrent(anna)
  }
  const close = open('first')
  beginPendingComment({ anchor: createCommentAnchor(anna, 1, 4)!, anchorText: 'one' })
  const [half] = getPendingComments()
  const content = { type: 'doc', content: [{ type: 'text', text: 'half' }] }
  commentDrafts.keep(half.id, { content, attachments: [], uploadKey: '' })
  close()
  const closeOther = open('second')
  expect(getPendingComments()).toEqual([])
  closeOther()
  const closeAgain = open('first')
  expect(getPendingComments()).toMatchObject([half])
  endPendingComments()
  closeAgain()
  anna.destroy()
})
