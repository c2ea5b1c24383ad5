import { type Editor, Extension, type JSONContent } from '@tiptap/core'
import { EditorContent, useEditor } from '@tiptap/react'
import { type RefObject, useEffect, useRef } from 'react'
import { holdsWords } from '../../editing/content/holdsWords.ts'
import { CommentExtensionKit } from '../../kits/commentKit.ts'
import { setSubmitShortcutHandler } from '../../kits/submitShortcut.ts'
import { translate } from '../../shell/i18n.ts'
import { sanitizeCommentContent } from './commentSchema.ts'

export interface CommentEditorProps {
  /** Taken when the editor is created; later changes don't reach it. */
  content: JSONContent
  placeholder?: string
  /** Whether it gets the focus. Another object gives it back once more. */
  autoFocus?: boolean | object
  editorRef?: RefObject<Editor | null>
  onChange?(): void
  onCreate?(editor: Editor): void
  onBlur?(event: FocusEvent): void
  /** Takes files that are dropped or pasted. */
  onAttachmentDrop?(files: File[]): void
  /** What Mod-Enter does. */
  onSubmitShortcut?: (() => void) | null
  /** What Escape does while no list is open in the text. */
  onEscape?(): void
}

/** Comes after the lists that open in the text. In the DOM, their Escape looks like any other: ProseMirror prevents them all. */
const EscapeKey = Extension.create<{ press(): void }>({
  name: 'escapeKey',
  priority: 1,
  addOptions: () => ({ press: () => {} }),
  addKeyboardShortcuts() {
    const { press } = this.options
    return {
      Escape() {
        press()
        return true
      },
    }
  },
})

/** The rich-text field in which a comment is written. */
export function CommentEditor(props: CommentEditorProps) {
  const latest = useRef(props)
  latest.current = props
  const editor = useEditor({
    content: sanitizeCommentContent(props.content),
    extensions: [
      ...CommentExtensionKit({
        placeholder: () => latest.current.placeholder ?? translate('memo.comment.input.placeholder'),
      }),
      EscapeKey.configure({ press: () => latest.current.onEscape?.() }),
    ],
    // After the first paint, so that a card opens at once.
    immediatelyRender: false,
    injectCSS: false,
    editorProps: {
      attributes: () => ({
        class: 'comment-editor-content',
        role: 'textbox',
        'aria-multiline': 'true',
        'aria-label': latest.current.placeholder ?? translate('memo.comment.input.placeholder'),
      }),
      ...commentFileDropHandlers(files => latest.current.onAttachmentDrop?.(files)),
    },
    onUpdate: () => latest.current.onChange?.(),
    onCreate: ({ editor }) => latest.current.onCreate?.(editor),
    onBlur: ({ event }) => latest.current.onBlur?.(event),
  })

  const { editorRef, autoFocus, onSubmitShortcut = null } = props
  useEffect(() => {
    if (autoFocus) editor?.commands.focus('end')
  }, [editor, autoFocus])
  useEffect(() => {
    if (!editor) return
    if (editorRef) editorRef.current = editor
    return () => {
      if (editorRef) editorRef.current = null
    }
  }, [editor, editorRef])
  useEffect(() => {
    if (!editor) return
    setSubmitShortcutHandler(editor, onSubmitShortcut)
    return () => setSubmitShortcutHandler(editor, null)
  }, [editor, onSubmitShortcut])

  return <EditorContent editor={editor} className="memo-comment-text" />
}

/** Takes dropped and pasted files out of the editor's hands. */
export function commentFileDropHandlers(take: (files: File[]) => void) {
  function handle(event: Event, transfer: DataTransfer | null): boolean {
    const files = [...(transfer?.files ?? [])]
    if (!files.length) return false
    event.preventDefault()
    take(files)
    return true
  }
  return {
    handleDrop: (_view: unknown, event: DragEvent) => handle(event, event.dataTransfer),
    handlePaste: (_view: unknown, event: ClipboardEvent) =>
      !holdsWords(event) && handle(event, event.clipboardData),
  }
}
