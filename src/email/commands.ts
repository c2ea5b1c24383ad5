import type { NativeMessage, NativeResult } from '../bridge/messages.ts'
import { withoutNulls } from '../common/withoutNulls.ts'
import type { EditorMode, EmailEditor } from './emailEditor.ts'
import { composeReplyHtml, composeReplyText } from './reply.ts'

interface CommandParams {
  content?: string
  replyHeader?: string
  replyContent?: string
  mode?: unknown
  type?: string
  needFocusCursor?: unknown
  open?: unknown
}

/** What each command of the native app does; what it gives back is answered. */
const COMMANDS: Record<string, (editor: EmailEditor, params: CommandParams) => NativeResult | undefined> = {
  2000(editor, { content, replyHeader, mode }) {
    editor.changeEditorMode(editorMode(mode))
    editor.setEmailContent({ content, replyHeader })
  },
  2001(editor, { type = 'html' }) {
    return { code: 0, type, content: type === 'html' ? editor.getHtmlContent() : editor.getTextContent() }
  },
  2002(editor, { mode }) {
    editor.changeEditorMode(editorMode(mode))
  },
  2003(editor, { replyContent, content, replyHeader, needFocusCursor }) {
    if (needFocusCursor === true) {
      editor.changeEditorMode('edit')
      editor.setHtmlContent(composeReplyHtml({ content, replyHeader }))
      editor.insertRichTextInBegin(replyContent ?? '')
      editor.setCursorToStart()
    } else {
      editor.replyEmail({ replyContent, content, replyHeader })
    }
  },
  2004(_editor, { replyContent, content, replyHeader, type = 'html' }) {
    const compose = type === 'html' ? composeReplyHtml : composeReplyText
    return { code: 0, type, content: compose({ replyContent, content, replyHeader }) }
  },
  2006(editor) {
    const top = editor.getCursorPositionToTop()
    return top ? { code: 0, top } : undefined
  },
  2007(editor, { open }) {
    editor.addChangeListener(open)
  },
  2008(editor) {
    editor.setCursorToStart()
  },
  2010(editor) {
    editor.clearEditor()
  },
}

function editorMode(mode: unknown): EditorMode {
  return mode === 'edit' ? 'edit' : 'read'
}

/** Carries out a command of the native app. */
export function dispatchEmailCommand(message: NativeMessage, editor: EmailEditor) {
  console.log('handleNativeMessage', message)
  const { id, cmdId, params } = message
  const res = COMMANDS[cmdId]?.(editor, withoutNulls(params ?? {}) as CommandParams)
  if (res) window.vesk?.sendResponse?.({ cmdId, id, res })
}
