import type { Editor, JSONContent } from '@tiptap/core'
import type { Node } from '@tiptap/pm/model'
import { Selection } from '@tiptap/pm/state'
import { Paperclip } from 'lucide-react'
import { type MouseEvent, type RefObject, useEffect, useLayoutEffect, useRef, useState } from 'react'
import { focusBehindSelection } from '../../editing/focus/focusBehindSelection.ts'
import { useEditorStore } from '../../shell/editorStore.ts'
import { useTranslate } from '../../shell/i18n.ts'
import { Button } from '../../ui/controls/Button.tsx'
import { IconButton } from '../../ui/controls/IconButton.tsx'
import { addStyles } from '../../ui/styleRoot.ts'
import type { CommentAttachment } from '../threads/commentAttachments.ts'
import { EMPTY_COMMENT, hasCommentContent, mentionIdsIn } from '../threads/commentContent.ts'
import type { UnsentComment } from '../threads/commentDrafts.ts'
import { CommentAttachmentList } from './CommentAttachmentList.tsx'
import { CommentEditor } from './CommentEditor.tsx'
import styles from './CommentInput.css?inline'
import { CommentRichText } from './CommentRichText.tsx'
import { useCommentAttachments } from './useCommentAttachments.ts'

addStyles(styles)

export interface CommentSendPayload {
  content: JSONContent
  /** The uploaded ones. */
  attachments: CommentAttachment[]
  mentionIds: string[]
}

interface CommentInputProps {
  initialContent?: JSONContent | null
  initialAttachments?: readonly CommentAttachment[]
  uploadKey?: string
  /** Whether it gets the focus. Another object gives it back once more. */
  autoFocus?: boolean | object
  /** Always shows the buttons below the text. */
  defaultExpanded?: boolean
  /** Fills a page of its own, with the attachments above the text. */
  fillHeight?: boolean
  placeholder?: string
  /** Whether it changes a comment that exists. */
  isEdit?: boolean
  /** Answers whether the server took it. */
  onSend(payload: CommentSendPayload): Promise<unknown>
  /** Ends the input, unless something was written there while the comment was sent. */
  onSent(): void
  /** Shows a button to cancel. */
  onCancel?(): void
  /** What Escape does. What was written is kept. */
  onClose?(): void
  /** Why it can't be sent now, in words for the user. */
  obstacle?: string
  editorRef?: RefObject<Editor | null>
  onEditorReady?(editor: Editor): void
  onBlur?(event: FocusEvent): void
  onAttachmentChange?(hasAttachments: boolean): void
  onContentChange?(): void
  /** Told of everything that is written and attached, so that its owner can keep it. */
  onDraft?(draft: UnsentComment): void
}

/** Where a comment is written and sent. */
export function CommentInput(props: CommentInputProps) {
  const { initialContent = null, defaultExpanded = false, onCancel, onClose, obstacle } = props
  const translate = useTranslate()
  const ownRef = useRef<Editor>(null)
  const editorRef = props.editorRef ?? ownRef
  const files = useCommentAttachments(props.initialAttachments, props.uploadKey)
  const [hasContent, setHasContent] = useState(() => hasCommentContent(initialContent))
  const [isSending, setSending] = useState(false)
  const [isFocused, setFocused] = useState(false)

  const hasFiles = files.attachments.length > 0
  const hadFiles = useRef(hasFiles)
  const { onAttachmentChange } = props
  useEffect(() => {
    if (hadFiles.current !== hasFiles) onAttachmentChange?.(hasFiles)
    hadFiles.current = hasFiles
  }, [hasFiles, onAttachmentChange])

  const { onDraft } = props
  const { attachments, uploadKey } = files
  /** Outlives an editor that fails. */
  const latest = useRef(initialContent ?? EMPTY_COMMENT)
  const written = () => {
    latest.current = editorRef.current?.getJSON() ?? latest.current
    return latest.current
  }
  const keepDraft = () => onDraft?.({ content: written(), attachments, uploadKey })
  // biome-ignore lint/correctness/useExhaustiveDependencies: only attachments change without the editor
  useEffect(keepDraft, [attachments])

  const uploaded = files.attachments.filter(({ status }) => !status || status === 'success')
  const isUploading = files.attachments.some(({ status }) => status === 'uploading')
  const canSend = (hasContent || uploaded.length > 0) && !isUploading && !obstacle

  const box = useRef<HTMLDivElement>(null)
  const isUnderway = useRef(false)
  async function send() {
    const content = written()
    // Not `canSend`: Mod-Enter may come before React has drawn the last letter.
    const isEmpty = !hasCommentContent(content) && !uploaded.length
    if (isEmpty || isUploading || obstacle || isUnderway.current) return
    isUnderway.current = true
    const editor = editorRef.current
    // The button is disabled while the comment is sent, and would lose the focus.
    if (box.current!.matches(':focus-within')) editor?.view.focus()
    setSending(true)
    const sent = editor?.state.doc
    try {
      const isSent = await props.onSend({ content, attachments: uploaded, mentionIds: mentionIdsIn(content) })
      if (!isSent) return
      const rest = editor && !editor.isDestroyed && writtenSince(sent!, editor.state.doc)
      if (!rest || !hasCommentContent(rest)) return props.onSent()
      if (props.isEdit) return
      for (const { id } of uploaded) files.removeAttachment(id)
      editor.commands.setContent(rest)
    } finally {
      isUnderway.current = false
      setSending(false)
    }
  }

  // Whoever has sent or cancelled a comment goes on writing in the memo.
  useLayoutEffect(() => {
    const element = box.current!
    return () => {
      // React is still removing the input.
      if (element.matches(':focus-within')) queueMicrotask(focusMemo)
    }
  }, [])

  function leave() {
    if (!onClose) return
    onClose()
    focusMemo()
  }

  const isExpanded = defaultExpanded || hasFiles || hasContent || isFocused
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: it only hands the click on to the text field
    <div
      ref={box}
      className={`memo-comment-input ${props.fillHeight ? 'fills-page' : ''}`}
      data-comment-layout={isExpanded ? 'expanded' : 'inline'}
      onFocus={() => setFocused(true)}
      onMouseDown={event => keepCaretInComment(event, editorRef.current)}
      // On a button. The text field has prevented its own.
      onKeyDown={event => event.key === 'Escape' && !event.defaultPrevented && leave()}
    >
      <CommentRichText read={written}>
        <CommentEditor
          content={initialContent ?? EMPTY_COMMENT}
          placeholder={props.placeholder}
          autoFocus={props.autoFocus}
          editorRef={editorRef}
          onCreate={props.onEditorReady}
          onBlur={event => {
            setFocused(false)
            props.onBlur?.(event)
          }}
          onChange={() => {
            setHasContent(hasCommentContent(written()))
            props.onContentChange?.()
            keepDraft()
          }}
          onAttachmentDrop={files.dropFiles}
          onSubmitShortcut={send}
          onEscape={leave}
        />
      </CommentRichText>
      <CommentAttachmentList
        attachments={files.attachments}
        onRemove={files.removeAttachment}
        onRetry={files.retryAttachment}
        onCancel={files.cancelAttachment}
      />
      {obstacle && (
        <p className="memo-comment-obstacle" role="status">
          {obstacle}
        </p>
      )}
      {isExpanded && (
        <div className="memo-comment-bar">
          <IconButton
            icon={Paperclip}
            label={translate('memo.comment.attachment.add.label')}
            data-size="small"
            disabled={!files.canAddMore || isSending}
            onClick={files.pickFiles}
          />
          {onCancel && (
            <Button data-size="small" data-style="ghost" disabled={isSending} onClick={onCancel}>
              {translate('common.cancel.label')}
            </Button>
          )}
          <Button
            data-size="small"
            data-style="primary"
            disabled={!canSend || isSending}
            aria-busy={isSending}
            onClick={send}
          >
            {translate('common.send.label')}
          </Button>
        </div>
      )}
    </div>
  )
}

/** What was written behind a comment since then. All of it, where the comment itself was changed. */
function writtenSince(before: Node, now: Node): JSONContent | null {
  const start = before.content.findDiffStart(now.content)
  if (start === null) return null
  const end = Selection.atEnd(before).to
  return (start < end ? now : now.cut(end)).toJSON()
}

/** The page of the native app's input has no memo. */
function focusMemo() {
  const { editor } = useEditorStore.getState()
  if (editor && !editor.isDestroyed) focusBehindSelection(editor.view)
}

/** A click beside the text leaves the caret in it, and a phone's keyboard open. */
function keepCaretInComment(event: MouseEvent, editor: Editor | null) {
  const target = event.target as Element
  if (!editor || target.closest('.ProseMirror')) return
  event.preventDefault()
  if (!target.closest('button')) editor.commands.focus()
}
