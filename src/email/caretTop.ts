/**
 * How far the caret stands below the top of the container, in CSS pixels: 0 without a caret, nothing when it stands
 * elsewhere or can't be measured.
 */
export function caretTopIn(root: HTMLElement, container: HTMLElement): number | undefined {
  if (document.activeElement !== root) return undefined
  const selection = getSelection()
  if (!selection?.rangeCount) return 0
  const { focusNode, focusOffset } = selection
  if (!focusNode || !selection.anchorNode || !root.contains(focusNode)) return undefined
  const caret = document.createRange()
  caret.setStart(focusNode, focusOffset)
  const box = [...caret.getClientRects()].find(each => each.height > 0) ?? measureWithText(selection)
  if (!box.height) return undefined
  return box.bottom - container.getBoundingClientRect().top
}

/** An empty line, also one that ends a text, has no box of its own: a character without width gives it one for a moment. */
function measureWithText({ anchorNode, anchorOffset, focusNode, focusOffset }: Selection): DOMRect {
  const character = document.createElement('span')
  character.textContent = '\u200B'
  character.style.cssText =
    'display:inline!important;margin:0!important;padding:0!important;border:0!important;'
  const rest = focusNode instanceof Text ? focusNode.splitText(focusOffset) : undefined
  if (rest) rest.before(character)
  else focusNode!.insertBefore(character, focusNode!.childNodes[focusOffset] ?? null)
  const box = character.getBoundingClientRect()
  character.remove()
  if (rest) {
    ;(focusNode as Text).appendData(rest.data)
    rest.remove()
  }
  getSelection()!.setBaseAndExtent(anchorNode!, anchorOffset, focusNode!, focusOffset)
  return box
}
