import type { Range } from 'quill/core.js'
import Clipboard from 'quill/modules/clipboard.js'
import { cleanForEditor } from '../../common/cleanForEditor.ts'
import { OldMemoBlot } from '../blots/htmlBlots.ts'
import { VALUE_ATTRIBUTE } from '../blots/memoEmbed.ts'

export class CleanClipboard extends Clipboard {
  /** Leaves some words of an older memo or card to the browser: for the editor, nothing is selected there. */
  override onCaptureCopy(event: ClipboardEvent, isCut?: boolean) {
    if (this.quill.getSelection()?.length) super.onCaptureCopy(event, isCut)
  }

  /** HTML parsers end a `<p>` where a picture's `<section>` begins, which would make lines of their own around it. */
  override onCopy(range: Range, isCut: boolean) {
    const copied = super.onCopy(range, isCut)
    const html = forOtherPrograms(copied.html)
    const hasEmbed = html.includes(VALUE_ATTRIBUTE)
    // Quill leaves out the words of older memos. The browser has them, between Quill's marks.
    const text = html.includes(OldMemoBlot.className)
      ? String(document.getSelection()).replace(/\ufeff\n*/g, '')
      : copied.text
    return { html: hasEmbed ? html.replace(/<(\/?)p(?=[\s>])/g, '<$1div') : html, text }
  }

  /** Pasted items take the place of an empty one, which would be left below them. */
  override onPaste(range: Range, content: { html?: string; text?: string }) {
    const formats = this.quill.getFormat(range.index)
    const pasted = this.convert(content, formats)
    // Quill would delete what is selected.
    if (!pasted.length()) return
    const isEmptyItem = !range.length && formats.list && this.quill.getLine(range.index)[0]?.length() === 1
    const { insert, attributes } = pasted.ops.at(-1)!
    const endsWithItem =
      isEmptyItem && typeof insert === 'string' && insert.endsWith('\n') && attributes?.list
    super.onPaste(endsWithItem ? { index: range.index, length: 1 } : range, content)
    if (endsWithItem) this.quill.setSelection(range.index + pasted.length() - 1, 'silent')
  }

  /** Reads pasted HTML only after it was cleaned: Quill walks through whatever stands in it. */
  protected override convertHTML(html: string) {
    return super.convertHTML(cleanForEditor(html))
  }
}

const LINE = '(?:p|li|h\\d|blockquote)'
const SPACE = new RegExp(`(^|<${LINE}\\b[^>]*>)&nbsp;|&nbsp;(?!&nbsp;|$|</${LINE}>)`, 'g')

/**
 * Quill makes every space non-breaking, and marks a task in a way that only Quill reads. Of the spaces, only those stay so
 * that HTML would drop: at the ends of a line, and before another one.
 */
function forOtherPrograms(html: string): string {
  return html
    .replace(SPACE, (space, lineStart?: string) => (lineStart === undefined ? ' ' : space))
    .replace(/<li data-list="checked">/g, '$&<input type="checkbox" checked>')
    .replace(/<li data-list="unchecked">/g, '$&<input type="checkbox">')
}
