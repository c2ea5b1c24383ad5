import type { Slice } from '@tiptap/pm/model'
import type { EditorView } from '@tiptap/pm/view'
import { randomId } from '../../../common/randomId.ts'

/** Stands for a piece of HTML in a comment. Nobody can write it into a memo. */
const mark = randomId()
/** The HTML of large blocks in the slice that is being serialized. */
let pieces: string[] | null = null

/**
 * A part of a memo for the clipboard, as HTML and text: EditorView.serializeForClipboard, without making an element for each
 * cell of a database.
 */
export function serializeSlice(view: EditorView, content: Slice) {
  const found: string[] = []
  pieces = found
  try {
    const { dom, text, slice } = view.serializeForClipboard(content)
    const html = dom.innerHTML.replace(new RegExp(`<!--${mark}(\\d+)-->`, 'g'), (_, at) => found[at])
    return { html, text, slice }
  } finally {
    pieces = null
  }
}

/** For the `renderHTML` of a block: the node for a large piece of HTML. `serializeSlice` puts the HTML in its place. */
export function largeHtml(html: string): Node {
  if (pieces) return document.createComment(`${mark}${pieces.push(html) - 1}`)
  const [element] = new DOMParser().parseFromString(html, 'text/html').body.children
  return element ?? document.createTextNode('')
}
