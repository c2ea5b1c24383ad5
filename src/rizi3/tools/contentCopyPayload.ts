import type { Editor } from '@tiptap/core'
import { guardGridTableCopy } from '../blocks/actions/gridBlocks.ts'
import { contentAs } from '../editing/content/contentAs.ts'
import { selectedPart } from '../editing/content/selectedPart.ts'
import { EditorHostError, failedReply } from '../shell/editorHostError.ts'
import { useEditorStore } from '../shell/editorStore.ts'

/** What the host puts on the clipboard for a memo or a part of it. */
export interface ContentCopyPayload {
  html: string
  text: string
  markdown?: string
  /** It is only what was selected. */
  selectionOnly: boolean
  errorCode?: string
  error?: string
  /** The memo holds more than this build can show, so it can't be copied whole. */
  degraded?: boolean
}

/** Copies the selection when that is asked for and there is one, else the whole memo. */
export function buildContentCopyPayload(
  editor: Editor | undefined,
  onlySelection = false,
): ContentCopyPayload {
  if (!editor) return refused('E_EDITOR_NOT_READY')
  const part = onlySelection ? selectedPart(editor) : null
  const selectionOnly = part !== null
  if (!part && useEditorStore.getState().compatBlocked) return refused('E_DEGRADED')
  try {
    const { content } = part?.content ?? editor.state.doc
    const check = guardGridTableCopy(editor, content)
    if (!check.ok)
      return { html: '', text: '', selectionOnly, errorCode: check.errorCode, error: check.messageKey }
    return {
      html: contentAs(editor, 'html', part?.content),
      text: contentAs(editor, 'text', part?.content),
      markdown: contentAs(editor, 'markdown', part?.content),
      selectionOnly,
    }
  } catch (error) {
    console.error('[buildContentCopyPayload] 组装复制内容失败', error)
    const message = error instanceof Error ? error.message : String(error)
    return { html: '', text: '', selectionOnly, errorCode: 'E_EXECUTION_FAILED', error: message }
  }
}

function refused(errorCode: EditorHostError['code']): ContentCopyPayload {
  const reply = failedReply(new EditorHostError(errorCode))
  return { html: '', text: '', selectionOnly: false, ...reply, errorCode }
}
