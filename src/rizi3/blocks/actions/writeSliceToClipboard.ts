import type { Slice } from '@tiptap/pm/model'
import type { EditorView } from '@tiptap/pm/view'

interface CopyOptions {
  /** Plain text with an empty line between blocks, in place of the editor's own. */
  useSliceText?: boolean
  /** Rather nothing than plain text alone. */
  requireRichText?: boolean
}

/** Puts a part of a memo on the system's clipboard. Answers whether it took it; rejects when even text was refused. */
export async function writeSliceToClipboard(
  view: EditorView,
  slice: Slice,
  { useSliceText = false, requireRichText = false }: CopyOptions = {},
): Promise<boolean> {
  const { dom, text: ownText } = view.serializeForClipboard(slice)
  const text = useSliceText ? slice.content.textBetween(0, slice.content.size, '\n\n') : ownText
  // Whoever pastes a table gets a new one.
  for (const table of dom.querySelectorAll('table[data-id]')) table.removeAttribute('data-id')
  if (await writeRichClipboard(dom.innerHTML, text)) return true
  if (requireRichText) return false
  await navigator.clipboard.writeText(text)
  return true
}

/** Writes both forms. Web views that have no clipboard interface, or refuse it, still have the copy command. */
export async function writeRichClipboard(html: string, text: string): Promise<boolean> {
  const blob = (type: string, content: string) => new Blob([content], { type })
  try {
    if (typeof ClipboardItem !== 'undefined' && navigator.clipboard?.write) {
      const forms = { 'text/html': blob('text/html', html), 'text/plain': blob('text/plain', text) }
      await navigator.clipboard.write([new ClipboardItem(forms)])
      return true
    }
  } catch {
    // The command below may still be allowed.
  }
  return copyViaHiddenElement(html, text)
}

export function copyViaHiddenElement(html: string, text: string): boolean {
  const fill = (event: ClipboardEvent) => {
    if (!event.clipboardData) return
    event.clipboardData.setData('text/html', html)
    event.clipboardData.setData('text/plain', text)
    event.preventDefault()
    event.stopImmediatePropagation()
  }
  const element = document.createElement('div')
  element.contentEditable = 'true'
  element.textContent = text || ' '
  Object.assign(element.style, { position: 'fixed', left: '-9999px', top: '0', opacity: '0' })
  const selection = document.getSelection()
  const range = selection?.rangeCount ? selection.getRangeAt(0).cloneRange() : null
  document.addEventListener('copy', fill, true)
  try {
    // Browsers copy only where something is selected. What the user has selected does, too, and stays so.
    if (range?.collapsed !== false) {
      document.body.append(element)
      selection?.selectAllChildren(element)
    }
    return document.execCommand('copy')
  } catch {
    return false
  } finally {
    document.removeEventListener('copy', fill, true)
    if (element.isConnected) {
      selection?.removeAllRanges()
      if (range) selection?.addRange(range)
      element.remove()
    }
  }
}
