import type { Editor, JSONContent } from '@tiptap/core'
import { EditorContent, useEditor } from '@tiptap/react'
import { useEffect, useLayoutEffect, useRef } from 'react'
import { MeetingNoteExtensionKit } from '../../kits/meetingNoteKit.ts'
import { useEditorStore } from '../../shell/editorStore.ts'
import { mergeBlocks } from './mergeBlocks.ts'

/** How long the writer must pause before the text goes into the memo, in ms. */
const PAUSE = 1000

interface CardTextProps {
  /** What the memo holds. */
  content: JSONContent | null
  editable: boolean
  placeholder: () => string
  label: string
  onContentChange(content: JSONContent, editor: Editor): void
}

const EMPTY: JSONContent = { type: 'doc', content: [{ type: 'paragraph' }] }

/**
 * A text inside the card, with an editor and a history of its own. The memo gets it as a whole after each pause; when
 * somebody else has written meanwhile, both versions are merged.
 */
export function CardText({ content, editable, placeholder, label, onContentChange }: CardTextProps) {
  const latest = useRef({ onContentChange, placeholder })
  latest.current = { onContentChange, placeholder }
  /** The version that this editor's text began from, and whether it has changed since. */
  const shared = useRef({ base: content ?? EMPTY, isPending: false })
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined)

  const deliver = useRef((editor: Editor) => {
    clearTimeout(timer.current)
    if (!shared.current.isPending) return
    const json = editor.getJSON()
    shared.current = { base: json, isPending: false }
    latest.current.onContentChange(json, editor)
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
    editorProps: { attributes: { 'aria-label': label } },
    onUpdate({ editor }) {
      shared.current.isPending = true
      clearTimeout(timer.current)
      timer.current = setTimeout(() => deliver(editor), PAUSE)
    },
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
    showContent(editor, isPending ? mergeBlocks(base, editor.getJSON(), next) : next)
    shared.current.base = next
  }, [editor, content])

  // What was written in the last moment goes into the memo before the editor does.
  useLayoutEffect(() => {
    if (!editor) return
    return () => deliver(editor)
  }, [editor, deliver])

  return <EditorContent editor={editor} className="meeting-card-text" />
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
