import type { Slice } from '@tiptap/pm/model'
import { TextSelection } from '@tiptap/pm/state'
import type { EditorView } from '@tiptap/pm/view'
import { find } from 'linkifyjs'
import { fullAddressTarget } from './openLink.ts'

/**
 * Inserts a pasted address as a link, also in place of a selected one. Tiptap's paste rules look only at the letters that
 * are new in the document: over "https://a.example", or behind a letter that the address ends in, some of its own are not.
 */
export function pasteAddress(view: EditorView, _event: ClipboardEvent, { content }: Slice): boolean {
  const { doc, schema, selection, tr: transaction } = view.state
  const { empty, from, to } = selection
  const pasted = readAddress(content.textBetween(0, content.size, '\n'))
  const takesPlace = empty || readAddress(doc.textBetween(from, to, '\n')) !== null
  if (!pasted || !takesPlace || !(selection instanceof TextSelection)) return false
  const end = transaction.insertText(pasted.value).selection.to
  transaction.addMark(end - pasted.value.length, end, schema.marks.link.create({ href: pasted.href }))
  // Not "paste", for which the paste rules would run.
  view.dispatch(transaction.scrollIntoView().setMeta('paste', true).setMeta('uiEvent', 'pasteSlice'))
  return true
}

/** The address, if the text is nothing else. */
function readAddress(text: string) {
  const address = text.trim()
  const [found] = find(address, { defaultProtocol: 'https' })
  return found?.value === address && fullAddressTarget(address) !== null ? found : null
}
