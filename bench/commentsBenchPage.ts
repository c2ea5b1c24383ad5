import type { Editor } from '@tiptap/core'
import * as Y from 'yjs'
import { createCommentAnchor } from '../src/rizi3/collab/anchors/commentAnchor.ts'
import { selectThread } from '../src/rizi3/comments/rail/railState.ts'
import type { CommentThread } from '../src/rizi3/comments/threads/commentRecords.ts'
import { useLiveThreads } from '../src/rizi3/comments/threads/liveThreads.ts'
import { useSelectComments } from '../src/rizi3/comments/threads/selectComments.ts'
import { useEditorStore } from '../src/rizi3/shell/editorStore.ts'
import { longMemo } from './memoBenchPage.ts'
import { openFramed, pause, timeOf } from './writingBenchPage.tsx'

// What comments.bench.ts runs inside the page.

const THREADS = 200

/** A colleague's copy. */
const other = new Y.Doc()

export async function openMemo(hasComments: boolean) {
  console.log = () => {}
  const editor = await openFramed(longMemo())
  const threads = Array.from({ length: hasComments ? THREADS : 0 }, (_, at) => threadIn(editor, at * 10))
  useSelectComments.setState({ threads })
  while (useLiveThreads.getState().live.length < threads.length) await pause(50)
  await pause(500)
  editor.view.focus()
}

/** Until the page has done all that follows from a colleague's letter. What is done before the first pause isn't measured. */
export async function receiveLetter() {
  const { yDoc } = useEditorStore.getState()
  const letter = letterOf(other, yDoc)
  await timeOf(() => Y.applyUpdate(yDoc, letter, 'somebody else'))
}

/** Opens one of the threads near the caret. The same counts for the first pause. */
export async function openThread(at: number) {
  const { thread } = useLiveThreads.getState().live[THREADS / 2 + (at % 10)]
  await timeOf(() => selectThread(thread.id))
}

/** A thread on some words of a paragraph. */
export function threadIn(editor: Editor, paragraph: number): CommentThread {
  let from = 10
  for (let before = 0; before < paragraph; before++) from += editor.state.doc.child(before).nodeSize
  const id = `thread-${paragraph}`
  const author = { userId: 'anna', name: 'Anna', avatar: '' }
  const comment = {
    id: `comment-${paragraph}`,
    memoId: 'bench',
    author,
    content: JSON.stringify({
      type: 'doc',
      content: [{ type: 'paragraph', content: [{ type: 'text', text: 'Why?' }] }],
    }),
    mentionedUserIds: [],
    attachments: [],
    likeCount: 0,
    liked: false,
    edited: false,
    createTime: 0,
    updateTime: 0,
    canEdit: true,
    canDelete: true,
  }
  return {
    id,
    memoId: 'bench',
    anchor: createCommentAnchor(editor, from, from + 8)!,
    anchorText: editor.state.doc.textBetween(from, from + 8),
    creator: author,
    resolved: false,
    resolvedBy: null,
    comments: [comment],
    commentCount: 1,
    createTime: 0,
    updateTime: 0,
    lastReplyTime: 0,
    canResolve: true,
  }
}

/** Somebody else writes a letter into a commented paragraph. */
function letterOf(other: Y.Doc, memo: Y.Doc): Uint8Array {
  Y.applyUpdate(other, Y.encodeStateAsUpdate(memo, Y.encodeStateVector(other)))
  const before = Y.encodeStateVector(other)
  const text = (other.getXmlFragment('default').get(500) as Y.XmlElement).get(0) as Y.XmlText
  text.insert(5, 'y')
  return Y.encodeStateAsUpdate(other, before)
}
