import { restoreOwn } from './ownState.ts'
import { unwrapMarks } from './search.ts'

/** A note, or the selected part of it, as HTML: without search marks, and with everything that pieces had of their own. */
export function readNote(source: HTMLElement | Range): string {
  // A copy in a document that shows nothing: elsewhere its pictures would load, and fail, once more.
  const inert = document.implementation.createHTMLDocument()
  const copy = inert.createElement('div')
  if (source instanceof Range) copy.append(copyRange(source, inert))
  else copy.append(...inert.importNode(source, true).childNodes)
  unwrapMarks(copy)
  restoreOwn(copy)
  return copy.innerHTML
}

function copyRange(range: Range, inert: Document): DocumentFragment {
  const ancestor = range.commonAncestorContainer
  const copy = inert.importNode(ancestor, true)
  const copied = inert.createRange()
  copied.setStart(sameNodeIn(copy, ancestor, range.startContainer), range.startOffset)
  copied.setEnd(sameNodeIn(copy, ancestor, range.endContainer), range.endOffset)
  return copied.cloneContents()
}

/** The node that stands in the copy where `node` stands below `original`. */
function sameNodeIn(copy: Node, original: Node, node: Node): Node {
  if (node === original) return copy
  const parent = node.parentNode!
  const index = [...parent.childNodes].indexOf(node as ChildNode)
  return sameNodeIn(copy, original, parent).childNodes[index]
}
