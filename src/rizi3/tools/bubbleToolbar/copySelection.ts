import type { Editor } from '@tiptap/core'
import { Copy } from 'lucide-react'
import { writeRichClipboard } from '../../blocks/actions/writeSliceToClipboard.ts'
import { type ContentFormat, contentAs, loadMarkdown } from '../../editing/content/contentAs.ts'
import { rememberCopiedMarkdown } from '../../editing/content/copiedMarkdown.ts'
import { copyTextToClipboard } from '../../editing/content/copyTextToClipboard.ts'
import { selectedPart } from '../../editing/content/selectedPart.ts'
import type { MemoAction } from '../../editing/features.ts'
import { collapseSelection } from '../../editing/focus/clearEditorSelection.ts'
import { type TextKey, translate } from '../../shell/i18n.ts'
import { showToast } from '../../ui/overlays/showToast.ts'

/** Copies the selection in one form and leaves a caret at its end. */
export function copySelectionAs(format: ContentFormat, text: TextKey, done: TextKey): MemoAction {
  return { text, icon: Copy, forReaders: true, request: editor => void copy(editor, format, done) }
}

async function copy(editor: Editor, format: ContentFormat, done: TextKey) {
  const part = selectedPart(editor)
  if (format === 'markdown') await loadMarkdown()
  const text = part && contentAs(editor, format, part.content)
  if (!text) return
  const html = format === 'text' ? contentAs(editor, 'html', part.content) : ''
  const isCopied = html ? await writeRichClipboard(html, text) : await copyTextToClipboard(text)
  if (!isCopied) return
  if (format === 'markdown') rememberCopiedMarkdown(text)
  showToast(translate(done), 'success')
  if (!editor.isDestroyed) collapseSelection(editor.view)
}
