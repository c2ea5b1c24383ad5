import type Quill from 'quill/core.js'
import type { Range } from 'quill/core.js'
import Delta from 'quill-delta'
import { linkifyMemoDelta } from './linkifyDelta.ts'

/** After an edit of the user: links the address that it finished, or those that it brought in. */
export function linkNewAddresses(editor: Quill, edit: Delta): void {
  let index = 0
  for (const { insert, retain, delete: deleted } of edit.ops) {
    if (typeof insert === 'string') {
      if (/^\s$/.test(insert)) linkAddressBefore(editor, index)
      else if (insert.length > 1) linkAddresses(editor, index, insert.length)
    }
    if (deleted) continue
    index += typeof insert === 'string' ? insert.length : typeof retain === 'number' ? retain : 1
  }
}

/** Links the address that ends where the caret was, when the editor loses it. */
export function linkAddressesOnBlur(editor: Quill): void {
  editor.on('selection-change', (range: Range | null, old: Range | null) => {
    if (!range && old) linkAddressBefore(editor, old.index)
  })
}

function linkAddressBefore(editor: Quill, end: number) {
  const [line, offset] = editor.getLine(end)
  if (!line) return
  const text = editor.getText(end - offset, offset)
  const word = /\S*$/.exec(text)![0]
  // Embeds count as characters but are no text.
  if (word.includes('.')) linkAddresses(editor, end - word.length, word.length)
}

function linkAddresses(editor: Quill, index: number, length: number) {
  const contents = editor.getContents(index, length)
  const change = contents.diff(linkifyMemoDelta(contents, ['url', 'www', 'email']))
  if (change.length()) editor.updateContents(new Delta().retain(index).concat(change), 'user')
}
