import { focusedElement } from '../../ui/controls/focusedElement.ts'

/** Copies HTML, or plain text, without the clipboard rights that embedded pages lack. Answers whether it was done. */
export function copyRichText(document: Document, { html, text }: { html?: string; text?: string }): boolean {
  const focused = focusedElement()
  const selection = document.getSelection()
  const ranges = Array.from({ length: selection?.rangeCount ?? 0 }, (_, index) =>
    selection!.getRangeAt(index),
  )
  const element = document.createElement('div')
  element.contentEditable = 'true'
  element.style.cssText = 'position: fixed; left: -99999px; top: 0; white-space: pre-wrap'
  if (html) element.innerHTML = html
  else element.textContent = text ?? ''
  document.body.append(element)
  // First, because editors clear the page's selection when they lose the focus.
  element.focus()
  selection?.selectAllChildren(element)
  let isCopied = false
  try {
    isCopied = document.execCommand('copy')
  } catch {
    // Answered below.
  }
  selection?.removeAllRanges()
  for (const range of ranges) selection?.addRange(range)
  element.remove()
  // Ranges bring it back only outside of shadow roots.
  focused?.focus({ preventScroll: true })
  return isCopied
}
