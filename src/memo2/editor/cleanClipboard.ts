import Clipboard from 'quill/modules/clipboard.js'
import { cleanForEditor } from '../../common/cleanForEditor.ts'

/** Reads pasted HTML only after it was cleaned: Quill walks through whatever stands in it. */
export class CleanClipboard extends Clipboard {
  protected override convertHTML(html: string) {
    return super.convertHTML(cleanForEditor(html))
  }
}
