/**
 * Puts every match of the pattern in the texts below `root` into an element of its own. The text itself never becomes
 * markup, and the caret and the selection stay where they are.
 */
export function wrapMatches(
  root: Node,
  pattern: RegExp,
  wrap: (match: string) => HTMLElement,
  isWanted: (text: Text) => boolean = () => true,
) {
  const selection = getSelection()
  const isSelectionHere =
    selection && root.contains(selection.anchorNode) && root.contains(selection.focusNode)
  const anchor = { node: selection?.anchorNode, offset: selection?.anchorOffset }
  const focus = { node: selection?.focusNode, offset: selection?.focusOffset }
  let hasWrapped = false

  for (const text of textsIn(root)) {
    if (!isWanted(text)) continue
    const matches = [...text.data.matchAll(pattern)].filter(match => match[0])
    if (!matches.length) continue
    hasWrapped = true
    const pieces = cutOut(text, matches, wrap)
    for (const end of [anchor, focus]) {
      if (end.node === text) Object.assign(end, placeIn(pieces, end.offset!))
    }
  }
  if (!hasWrapped || !isSelectionHere) return
  // An end between elements has moved with them, but until it is set anew, Chromium writes where it was.
  if (!(anchor.node instanceof Text)) anchor.offset = selection.anchorOffset
  if (!(focus.node instanceof Text)) focus.offset = selection.focusOffset
  selection.setBaseAndExtent(anchor.node!, anchor.offset!, focus.node!, focus.offset!)
}

function textsIn(root: Node): Text[] {
  const walker = root.ownerDocument!.createTreeWalker(root, NodeFilter.SHOW_TEXT)
  const texts: Text[] = []
  while (walker.nextNode()) texts.push(walker.currentNode as Text)
  return texts
}

/** Cuts a text at its matches and wraps these; gives back all its pieces in order. */
function cutOut(
  text: Text,
  matches: readonly RegExpMatchArray[],
  wrap: (match: string) => HTMLElement,
): Text[] {
  const pieces: Text[] = [text]
  for (const match of [...matches].reverse()) {
    const matched = text.splitText(match.index!)
    const rest = matched.splitText(match[0].length)
    const wrapper = wrap(matched.data)
    matched.replaceWith(wrapper)
    wrapper.append(matched)
    if (!rest.data) rest.remove()
    pieces.splice(1, 0, matched, ...(rest.data ? [rest] : []))
  }
  if (!text.data) {
    text.remove()
    pieces.shift()
  }
  return pieces
}

function placeIn(pieces: readonly Text[], offset: number): { node: Text; offset: number } {
  let left = offset
  for (const node of pieces) {
    if (left <= node.length) return { node, offset: left }
    left -= node.length
  }
  const last = pieces.at(-1)!
  return { node: last, offset: last.length }
}
