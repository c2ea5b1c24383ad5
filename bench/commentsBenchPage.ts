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
const ROUNDS = 10
const KEYS = 10

/** Times in ms. */
interface Times {
  commented: number[]
  plain: number[]
}

let editor: Editor
let threads: CommentThread[]
/** A colleague's copy. */
const other = new Y.Doc()

export async function measureComments(): Promise<Record<'own' | 'split', Times> & { open: number[] }> {
  // What a key defers to the next frame belongs to it, but not the wait for that frame.
  window.requestAnimationFrame = callback => Number(setTimeout(() => callback(performance.now())))
  console.log = () => {}
  editor = await openFramed(longMemo())
  threads = Array.from({ length: THREADS }, (_, at) => threadIn(editor, at * 10))
  const times = { own: emptyTimes(), split: emptyTimes(), open: [] as number[] }
  for (let round = 0; round < ROUNDS; round++) {
    const kind = round % 2 ? 'plain' : 'commented'
    await showComments(kind)
    for (let key = 0; key < KEYS; key++) {
      times.own[kind].push(await timeOf(() => editor.view.dispatch(editor.state.tr.insertText('x'))))
      times.split[kind].push(await timeOf(() => editor.commands.splitBlock()))
      if (kind === 'commented') times.open.push(await timeOf(() => selectThread(threads[100 + key].id)))
    }
    selectThread(null)
  }
  return times
}

export async function showComments(kind: keyof Times) {
  const shown = kind === 'commented' ? threads : []
  useSelectComments.setState({ threads: shown })
  while (useLiveThreads.getState().live.length !== shown.length) await pause(50)
  await pause(500)
}

/** Until the page has done all that follows from a colleague's letter. What is done before the first pause isn't measured. */
export async function receiveLetter() {
  const { yDoc } = useEditorStore.getState()
  const letter = letterOf(other, yDoc)
  await timeOf(() => Y.applyUpdate(yDoc, letter, 'somebody else'))
}

const emptyTimes = (): Times => ({ commented: [], plain: [] })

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
