import { type Editor, Extension, type JSONContent } from '@tiptap/core'
import type { Node } from '@tiptap/pm/model'
import { Plugin, Selection } from '@tiptap/pm/state'
import type { EditorView } from '@tiptap/pm/view'
import { EditorContent, useEditor } from '@tiptap/react'
import { type RefObject, useEffect, useLayoutEffect, useMemo, useRef } from 'react'
import { beforeLeaving } from '../../editing/focus/beforeLeaving.ts'
import type { KnownVersions } from '../../editing/yjs/knownVersions.ts'
import { MeetingNoteExtensionKit } from '../../kits/meetingNoteKit.ts'
import { useEditorStore } from '../../shell/editorStore.ts'
import { mergeDocuments } from './mergeDocuments.ts'
import { replaceDifferences } from './replaceDifferences.ts'
import { readableDocument } from './summaryDocument.ts'

/** How long the writer must pause before the text goes into the memo, in ms. */
const PAUSE = 1000

interface CardTextProps {
  /** What the memo holds. */
  content: JSONContent | null
  editable: boolean
  placeholder: () => string
  label: string
  /** The versions of the text that this page has had, for a memo that others write in, too. */
  versions?: KnownVersions<Node>
  /** Another tab of the card is open. What was written here is still merged with what comes from others. */
  isHidden?: boolean
  /** Receives what delivers the text without waiting for a pause. */
  deliverNow?: RefObject<() => void>
  onContentChange(content: JSONContent, editor: Editor): void
}

const EMPTY: JSONContent = { type: 'doc', content: [{ type: 'paragraph' }] }

/**
 * A text inside the card, with an editor and a history of its own. The memo gets it as a whole after each pause; when
 * somebody else has written meanwhile, both versions are merged.
 */
export function CardText({ label, isHidden, versions, deliverNow, ...props }: CardTextProps) {
  const { content: stored, editable: mayEdit, ...functions } = props
  const { content, isReadable } = useMemo(() => readableDocument(stored), [stored])
  const editable = mayEdit && isReadable
  const latest = useRef({ ...functions, versions, isReadable })
  latest.current = { ...functions, versions, isReadable }
  /** The version that the memo has, as far as this editor knows. */
  const shared = useRef<Node>(undefined)
  /** Runs while the memo lacks something that was written here. */
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined)

  const cancelDelivery = useRef(() => {
    clearTimeout(timer.current)
    timer.current = undefined
  }).current
  const deliver = useRef((editor: Editor) => {
    const { versions, isReadable, onContentChange } = latest.current
    if (timer.current === undefined || !isReadable) return
    cancelDelivery()
    // The block may have been written anew, as when somebody moves it.
    versions?.note(shared.current!)
    shared.current = editor.state.doc
    onContentChange(editor.getJSON(), editor)
    versions?.note(shared.current)
  }).current
  const deliverSoon = useRef((editor: Editor) => {
    clearTimeout(timer.current)
    timer.current = setTimeout(() => deliver(editor), PAUSE)
  }).current

  const editor = useEditor({
    immediatelyRender: false,
    shouldRerenderOnTransaction: false,
    injectCSS: false,
    editable,
    content: content ?? EMPTY,
    extensions: [
      ...MeetingNoteExtensionKit({
        placeholder: () => latest.current.placeholder(),
        isEditGranted: () => useEditorStore.getState().editGranted,
      }),
      KeepHistoryItems,
    ],
    editorProps: { attributes: { 'aria-label': label }, handleKeyDown: stayInside },
    onUpdate: ({ editor }) => deliverSoon(editor),
    // The focus also goes when a colleague moves the card. What is dispatched during a remote change reaches nobody.
    onBlur: ({ editor }) => queueMicrotask(() => deliver(editor)),
  })

  useEffect(() => {
    editor?.setEditable(editable, false)
  }, [editor, editable])

  useLayoutEffect(() => {
    if (!editor || editor.isDestroyed) return
    const next = editor.schema.nodeFromJSON(content ?? EMPTY)
    if (shared.current?.eq(next)) return
    const { versions } = latest.current
    const { doc, tr } = editor.state
    const merged = mergeDocuments(versions?.common() ?? shared.current ?? doc, doc, next)
    replaceDifferences(tr, merged)
    if (tr.docChanged) editor.view.dispatch(tr.setMeta('preventUpdate', true).setMeta('addToHistory', false))
    // The shown document shares its unchanged nodes with the versions before.
    shared.current = merged.eq(next) ? editor.state.doc : next
    versions?.note(shared.current)
    if (merged.eq(next)) cancelDelivery()
    else if (timer.current === undefined) deliverSoon(editor)
  }, [editor, content, cancelDelivery, deliverSoon])

  // What was written in the last moment goes into the memo before the editor does.
  useLayoutEffect(() => {
    if (!editor) return
    const leave = () => deliver(editor)
    if (deliverNow) deliverNow.current = leave
    const stopSaving = beforeLeaving.subscribe(leave)
    document.addEventListener('visibilitychange', leave)
    return () => {
      stopSaving()
      document.removeEventListener('visibilitychange', leave)
      leave()
    }
  }, [editor, deliver, deliverNow])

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
