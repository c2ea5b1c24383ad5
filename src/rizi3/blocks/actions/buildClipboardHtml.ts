import type { Editor } from '@tiptap/core'
import type { Slice } from '@tiptap/pm/model'
import { styleRoot } from '../../ui/styleRoot.ts'

/** Wherever the styles of the editor can't be had, tables must still be readable. */
const FALLBACK = `table { border-collapse: collapse }
table :is(th, td) { border: 1px solid rgba(0,0,0,0.12) }`

/** A part of a memo as HTML that brings its styles along, for clipboards outside of the page. */
export function buildClipboardHtml(editor: Editor, slice: Slice): string {
  const { dom } = editor.view.serializeForClipboard(slice)
  for (const element of dom.querySelectorAll('[data-id], [data-pm-slice]')) {
    element.removeAttribute('data-id')
    element.removeAttribute('data-pm-slice')
  }
  const sheets = styleRoot().querySelectorAll(
    'style:is([data-group=theme], [data-group=document], [data-group=blocks])',
  )
  const css = [...sheets].map(sheet => sheet.textContent)
  const content = document.implementation.createHTMLDocument().createElement('div')
  content.className = 'richkit ProseMirror'
  content.dataset.richkitTheme = 'light'
  const style = content.ownerDocument.createElement('style')
  style.textContent = [...css, FALLBACK].join('\n')
  content.append(style, ...dom.childNodes)
  return content.outerHTML
}
