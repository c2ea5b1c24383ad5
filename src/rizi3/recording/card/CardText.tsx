import type { Editor, JSONContent } from '@tiptap/core'
import { Selection } from '@tiptap/pm/state'
import type { EditorView } from '@tiptap/pm/view'
import { EditorContent, useEditor } from '@tiptap/react'
import { type RefObject, useEffect, useLayoutEffect, useMemo, useRef } from 'react'
import type { OwnValue } from '../../editing/yjs/ownValue.ts'
import { MeetingNoteExtensionKit } from '../../kits/meetingNoteKit.ts'
import { useEditorStore } from '../../shell/editorStore.ts'
import { mergeBlocks } from './mergeBlocks.ts'
import { readableDocument } from './summaryDocument.ts'

/** How long the writer must pause before the text goes into the memo, in ms. */
const PAUSE = 1000

interface CardTextProps {
  /** What the memo holds. */
  content: JSONContent | null
  editable: boolean
  placeholder: () => string
  label: string
  /** Tells when the memo has dropped what was written here. */
  ownValue?: OwnValue
  /** Receives what delivers the text without waiting for a pause. */
  deliverNow?: RefObject<() => void>
  onContentChange(content: JSONContent, editor: Editor): void
}

const EMPTY: JSONContent = { type: 'doc', content: [{ type: 'paragraph' }] }

/**
 * A text inside the card, with an editor and a history of its own. The memo gets it as a whole after each pause; when
 * somebody else has written meanwhile, both versions are merged.
 */
export function CardText({ label, ownValue, deliverNow, ...props }: CardTextProps) {
  const { content: stored, editable: mayEdit, ...functions } = props
  const { content, isReadable } = useMemo(() => readableDocument(stored), [stored])
  const editable = mayEdit && isReadable
  const latest = useRef({ ...functions, ownValue })
  latest.current = { ...functions, ownValue }
  /** The version that this editor's text began from, and whether it has changed since. */
  const shared = useRef({ base: content ?? EMPTY, isPending: false })
  /** What was delivered last, and what it began from. */
  const delivered = useRef<{ base: JSONContent; own: JSONContent }>(undefined)
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined)

  const deliver = useRef((editor: Editor) => {
    clearTimeout(timer.current)
    if (!shared.current.isPending) return
    const json = editor.getJSON()
    delivered.current = { base: shared.current.base, own: json }
    shared.current = { base: json, isPending: false }
    latest.current.onContentChange(json, editor)
    latest.current.ownValue?.note()
  }).current
  const deliverSoon = useRef((editor: Editor) => {
    shared.current.isPending = true
    clearTimeout(timer.current)
    timer.current = setTimeout(() => deliver(editor), PAUSE)
  }).current

  const editor = useEditor({
    immediatelyRender: false,
    shouldRerenderOnTransaction: false,
    injectCSS: false,
    editable,
    content: content ?? EMPTY,
    extensions: MeetingNoteExtensionKit({
      placeholder: () => latest.current.placeholder(),
      isEditGranted: () => useEditorStore.getState().editGranted,
    }),
    editorProps: { attributes: { 'aria-label': label }, handleKeyDown: stayInside },
    onUpdate: ({ editor }) => deliverSoon(editor),
    onBlur: ({ editor }) => deliver(editor),
  })

  useEffect(() => {
    editor?.setEditable(editable, false)
  }, [editor, editable])

  useLayoutEffect(() => {
    if (!editor || editor.isDestroyed) return
    const next = content ?? EMPTY
    const { base, isPending } = shared.current
    if (JSON.stringify(next) === JSON.stringify(base)) return
    const lost = latest.current.ownValue?.isDropped() ? delivered.current : undefined
    const isMerged = isPending || lost !== undefined
    showContent(editor, isMerged ? mergeBlocks(lost?.base ?? base, editor.getJSON(), next) : next)
    shared.current.base = next
    if (lost) deliverSoon(editor)
  }, [editor, content, deliverSoon])

  // What was written in the last moment goes into the memo before the editor does.
  useLayoutEffect(() => {
    if (!editor) return
    const leave = () => deliver(editor)
    if (deliverNow) deliverNow.current = leave
    // Later the connection would have no time left to send it.
    window.addEventListener('beforeunload', leave)
    document.addEventListener('visibilitychange', leave)
    return () => {
      window.removeEventListener('beforeunload', leave)
      document.removeEventListener('visibilitychange', leave)
      leave()
    }
  }, [editor, deliver, deliverNow])

  return <EditorContent editor={editor} className="meeting-card-text" />
}

/** Browsers take these keys for the memo around the card, and the next words would land at its end. */
function stayInside({ state, dispatch }: EditorView, event: KeyboardEvent): boolean {
  const isMac = /Mac|iP/.test(navigator.platform)
  const edges: Record<string, string> = isMac
    ? { ArrowUp: 'start', ArrowDown: 'end' }
    : { Home: 'start', End: 'end' }
  const edge = edges[event.key]
  if (!edge || event.shiftKey || !(isMac ? event.metaKey : event.ctrlKey)) return false
  const { doc, tr } = state
  dispatch(tr.setSelection(edge === 'start' ? Selection.atStart(doc) : Selection.atEnd(doc)).scrollIntoView())
  return true
}

/** Replaces only what differs, so that the caret stays on its word. */
function showContent(editor: Editor, content: JSONContent) {
  const { state, schema } = editor
  const next = schema.nodeFromJSON(content)
  const start = state.doc.content.findDiffStart(next.content)
  if (start === null) return
  const end = state.doc.content.findDiffEnd(next.content)!
  const overlap = Math.max(0, start - Math.min(end.a, end.b))
  const transaction = state.tr.replace(start, end.a + overlap, next.slice(start, end.b + overlap))
  editor.view.dispatch(transaction.setMeta('preventUpdate', true).setMeta('addToHistory', false))
}
