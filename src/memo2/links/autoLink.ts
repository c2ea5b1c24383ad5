import type Quill from 'quill/core.js'
import type { Range } from 'quill/core.js'
import Delta from 'quill-delta'
import { findMemoLinkMatches } from './findLinks.ts'
import { linkifyMemoDelta, normalizeURL } from './linkifyDelta.ts'

/** After an edit of the user: links the address that it finished, or those that it brought in. */
export function linkNewAddresses(editor: Quill, edit: Delta): void {
  let index = 0
  for (const { insert, retain, delete: deleted } of edit.ops) {
    if (typeof insert === 'string') {
      // `getLine` would add up the lengths of all lines with each letter.
      const [line] = editor.getLines(index, 1)
      const hasLink = Boolean((line?.domNode as Element | undefined)?.querySelector('a'))
      const isWholeLine = line?.length() === insert.length + 1
      // Quill tells of text in an empty line or behind a link before the caret is behind it again.
      if ((isWholeLine || hasLink) && editor.getSelection()?.index === index)
        editor.setSelection(index + insert.length, 'silent')
      if (insert.length > 1) linkAddresses(editor, index, insert.length)
      // Keyboards may write the end of an address together with the blank behind it.
      const [word] = insert.split(/\s/)
      // An address is finished with the blank behind it. What is written at the end of its link belongs to it at once.
      if (word !== insert || hasLink) linkAddressBefore(editor, index + word.length)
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
  if (!/[./]/.test(word)) return
  // Embeds count as characters but are no text.
  const start = end - word.length
  const { link } = editor.getFormat(start, 1)
  const isOutgrown = typeof link === 'string' && normalizeURL(word).startsWith(link)
  linkAddresses(editor, start, word.length, isOutgrown ? findMemoLinkMatches(word)[0]?.url : undefined)
}

/** An outgrown link was made before its address was finished, as when the editor lost the focus, and leads only that far. */
function linkAddresses(editor: Quill, index: number, length: number, outgrown?: string) {
  const contents = editor.getContents(index, length)
  const linked = outgrown
    ? contents.compose(new Delta().retain(outgrown.length, { link: normalizeURL(outgrown) }))
    : linkifyMemoDelta(contents, ['url', 'www', 'email'])
  const change = contents.diff(linked)
  if (change.length()) editor.updateContents(new Delta().retain(index).concat(change), 'user')
}
