import { noteRoot } from './noteRoot.ts'

/** Lets Backspace delete the picture above the caret: browsers leave a picture that has a line of its own. */
export function deletePictures() {
  noteRoot().addEventListener('beforeinput', event => {
    const selection = getSelection()!
    if (event.inputType !== 'deleteContentBackward' || !selection.isCollapsed) return
    const picture = pictureBefore(selection)
    if (!picture) return
    event.preventDefault()
    const range = document.createRange()
    range.selectNode(picture)
    selection.removeAllRanges()
    selection.addRange(range)
    document.execCommand('delete')
  })
}

function pictureBefore({ focusNode, focusOffset }: Selection): Element | undefined {
  if (!focusNode || (focusNode instanceof Text && focusOffset)) return undefined
  const walker = document.createTreeWalker(noteRoot())
  walker.currentNode = focusNode.childNodes[focusOffset] ?? focusNode
  let node = walker.previousNode()
  while (node && (node.contains(focusNode) || (node instanceof Text && !node.data.trim())))
    node = walker.previousNode()
  return node instanceof Element && node.matches('img.is-picture') ? node : undefined
}
