import type Quill from 'quill/core.js'
import type { Range } from 'quill/core.js'
import Link from 'quill/formats/link.js'
import Delta from 'quill-delta'
import { findMemoLinkMatches } from './findLinks.ts'
import { linkifyMemoDelta, normalizeURL } from './linkifyDelta.ts'

/** After an edit of the user: links the address that it finished or corrected, or those that it brought in. */
export function linkNewAddresses(editor: Quill, edit: Delta, oldContents: Delta): void {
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
    const place = index
    // Enter parts a link: both parts lead on where the whole did. Quill replaces text in two changes, a deletion and an
    // insertion: the microtask runs after both.
    if (!retain && insert !== '\n') queueMicrotask(() => followCorrectedAddress(editor, place, oldContents))
    if (deleted) continue
    index += typeof insert === 'string' ? insert.length : typeof retain === 'number' ? retain : 1
  }
}

/** Lets a link beside the index that led to the address in its text lead to the one that is there now, if any. */
function followCorrectedAddress(editor: Quill, index: number, oldContents: Delta) {
  for (const link of editor.scroll.descendants(Link, Math.max(index - 1, 0), 2)) {
    const start = editor.getIndex(link)
    const text = link.domNode.textContent
    const oldText = String(oldContents.slice(start).ops[0]?.insert)
    if (text === oldText || normalizeURL(oldText) !== link.domNode.getAttribute('href')) continue
    const [address] = /^\S+[./]\S*/.exec(text) ?? []
    editor.formatText(start, text.length, 'link', address ? normalizeURL(address) : false, 'user')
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
  // Chinese and Japanese go on behind an address without a blank.
  const isOutgrown =
    typeof link === 'string' && normalizeURL(word).startsWith(link) && !/[\u2000-\uffff]/.test(word)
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
