import type { Editor } from '@tiptap/core'
import { contentAs } from '../editing/contentAs.ts'

/** What the host puts on the clipboard for a memo or a part of it. */
export interface ContentCopyPayload {
  html: string
  text: string
  markdown?: string
  /** It is only what was selected. */
  selectionOnly: boolean
  errorCode?: string
  error?: string
}

/** Copies the selection when that is asked for and there is one, else the whole memo. */
export function buildContentCopyPayload(editor: Editor, onlySelection = false): ContentCopyPayload {
  const { empty, from, to } = editor.state.selection
  const selectionOnly = onlySelection && !empty
  const part = selectionOnly ? { from, to } : undefined
  try {
    return {
      html: contentAs(editor, 'html', part),
      text: contentAs(editor, 'text', part),
      markdown: contentAs(editor, 'markdown', part),
      selectionOnly,
    }
  } catch (error) {
    console.error('[buildContentCopyPayload] 组装复制内容失败', error)
    const message = error instanceof Error ? error.message : String(error)
    return { html: '', text: '', selectionOnly, errorCode: 'E_EXECUTION_FAILED', error: message }
  }
}
