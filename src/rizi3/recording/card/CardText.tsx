import { type Editor, Extension, type JSONContent } from '@tiptap/core'
import { Plugin, Selection } from '@tiptap/pm/state'
import type { EditorView } from '@tiptap/pm/view'
import { EditorContent, useEditor } from '@tiptap/react'
import { type RefObject, useEffect, useLayoutEffect, useMemo, useRef, useState } from 'react'
import { beforeLeaving } from '../../editing/focus/beforeLeaving.ts'
import { MeetingNoteExtensionKit } from '../../kits/meetingNoteKit.ts'
import { useEditorStore } from '../../shell/editorStore.ts'
import { isApple } from '../../ui/isApple.ts'
import { readableDocument } from './summaryDocument.ts'
import { createTextHistory, type TextHistory, TextSync } from './textSync.ts'

interface CardTextProps {
  /** What the memo holds. */
  content: JSONContent | null
  editable: boolean
  placeholder: () => string
  label: string
  /** What this page knows of the text, for a memo that others write in, too. */
  history?: TextHistory
  /** Another tab of the card is open. What was written here is still merged with what comes from others. */
  isHidden?: boolean
  /** Receives what delivers the text without waiting for a pause. */
  deliverNow?: RefObject<() => void>
  /** Answers false where the text has no place at the moment. */
  onContentChange(content: JSONContent, editor: Editor): unknown
}

const EMPTY: JSONContent = { type: 'doc', content: [{ type: 'paragraph' }] }

/** A text inside the card, with an editor and undo steps of its own. */
export function CardText({ label, isHidden, history, deliverNow, ...props }: CardTextProps) {
  const { content: stored, editable: mayEdit, ...functions } = props
  const { content, isReadable } = useMemo(() => readableDocument(stored), [stored])
  const editable = mayEdit && isReadable
  const latest = useRef({ ...functions, content, isReadable })
  latest.current = { ...functions, content, isReadable }
  const sync = useRef<TextSync>(undefined)

  // A card that was gone for a while goes on with what was written in it.
  const [first] = useState(() => history?.states.at(-1)?.text.toJSON() ?? content ?? EMPTY)

  const editor = useEditor({
    immediatelyRender: false,
    shouldRerenderOnTransaction: false,
    injectCSS: false,
    editable,
    content: first,
    extensions: [
      ...MeetingNoteExtensionKit({
        placeholder: () => latest.current.placeholder(),
        isEditGranted: () => useEditorStore.getState().editGranted,
      }),
      KeepHistoryItems,
    ],
    editorProps: {
      // A click focuses what is only read, too: else the memo would select the card in place of words.
      attributes: { 'aria-label': label, tabindex: editable ? '0' : '-1' },
      handleKeyDown: stayInside,
    },
    onUpdate: () => sync.current?.deliverSoon(),
    // Where a colleague moves the card, the focus comes back. What is dispatched during a remote change reaches nobody.
    onBlur: ({ editor }) => queueMicrotask(() => editor.isFocused || sync.current?.deliver()),
  })

  useEffect(() => {
    editor?.setEditable(editable, false)
  }, [editor, editable])

  useLayoutEffect(() => {
    if (!editor || editor.isDestroyed) return
    const { view } = editor
    const created = new TextSync(view, history ?? createTextHistory(), {
      read: () => editor.schema.nodeFromJSON(latest.current.content ?? EMPTY),
      write: () =>
        latest.current.isReadable && latest.current.onContentChange(editor.getJSON(), editor) !== false,
    })
    sync.current = created
    const { deliver } = created
    if (deliverNow) deliverNow.current = deliver
    const stopSaving = beforeLeaving.subscribe(deliver)
    document.addEventListener('visibilitychange', deliver)
    return () => {
      stopSaving()
      document.removeEventListener('visibilitychange', deliver)
      // What was written in the last moment goes into the memo before the editor does.
      deliver()
    }
  }, [editor, history, deliverNow])

  // biome-ignore lint/correctness/useExhaustiveDependencies: the content is what it looks at
  useLayoutEffect(() => sync.current?.receive(), [editor, content])

  return <EditorContent editor={editor} className="meeting-card-text" hidden={isHidden} />
}

/**
 * prosemirror-history joins the steps of adjoining edits: undo would delete all from the first letter to the last, with what
 * a colleague has written in between. Its option for shared documents keeps them apart.
 */
const KeepHistoryItems = Extension.create({
  name: 'keepHistoryItems',
  addProseMirrorPlugins: () => [new Plugin({ historyPreserveItems: true })],
})

/** Browsers take these keys for the memo around the card, and the next words would land at its end. */
function stayInside({ state, dispatch }: EditorView, event: KeyboardEvent): boolean {
  const isMac = isApple()
  const edges: Record<string, string> = isMac
    ? { ArrowUp: 'start', ArrowDown: 'end' }
    : { Home: 'start', End: 'end' }
  const edge = edges[event.key]
  if (!edge || event.shiftKey || !(isMac ? event.metaKey : event.ctrlKey)) return false
  const { doc, tr } = state
  dispatch(tr.setSelection(edge === 'start' ? Selection.atStart(doc) : Selection.atEnd(doc)).scrollIntoView())
  return true
}
