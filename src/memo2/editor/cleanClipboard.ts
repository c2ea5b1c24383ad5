import type { Range } from 'quill/core.js'
import Clipboard from 'quill/modules/clipboard.js'
import { cleanForEditor } from '../../common/cleanForEditor.ts'
import { VALUE_ATTRIBUTE } from '../blots/memoEmbed.ts'

export class CleanClipboard extends Clipboard {
  /** HTML parsers end a `<p>` where a picture's `<section>` begins, which would make lines of their own around it. */
  override onCopy(range: Range, isCut: boolean) {
    const { html, text } = super.onCopy(range, isCut)
    const hasEmbed = html.includes(VALUE_ATTRIBUTE)
    return { html: hasEmbed ? html.replace(/<(\/?)p(?=[\s>])/g, '<$1div') : html, text }
  }

  /** Reads pasted HTML only after it was cleaned: Quill walks through whatever stands in it. */
  protected override convertHTML(html: string) {
    return super.convertHTML(cleanForEditor(html))
  }
}
