import type { Editor } from '@tiptap/core'

/** For tests: pastes what the clipboard holds by type, and files, as a key press would. */
export function pasteInto({ view }: Editor, forms: Record<string, string>, files: readonly File[] = []) {
  const clipboardData = new DataTransfer()
  for (const [type, data] of Object.entries(forms)) clipboardData.setData(type, data)
  for (const file of files) clipboardData.items.add(file)
  view.dom.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true }))
}
