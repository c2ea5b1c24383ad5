import { Extension } from '@tiptap/core'
import { Plugin, PluginKey } from '@tiptap/pm/state'
import type { EditorView } from '@tiptap/pm/view'
import { mayTakePaste, pasteSlice } from './pasteSlice.ts'

/** The parser, once it has been loaded: a paste can't wait for it. */
let markdown: typeof import('./markdown/markdownToSlice.ts') | undefined

/** Turns pasted Markdown into blocks. */
export const MarkdownPaste = Extension.create({
  name: 'markdownPaste',
  priority: 1000,
  addProseMirrorPlugins: () => [
    new Plugin({
      key: new PluginKey('markdownPaste'),
      props: {
        handleDOMEvents: { focus: () => void loadMarkdown() },
        handlePaste: pasteMarkdown,
      },
    }),
  ],
})

/** Without the parser, Markdown is pasted as plain text. */
export async function loadMarkdown() {
  try {
    markdown ??= await import('./markdown/markdownToSlice.ts')
  } catch (error) {
    console.warn('[MarkdownPaste]', error)
  }
}

function pasteMarkdown(view: EditorView, event: ClipboardEvent): boolean {
  const clipboard = event.clipboardData
  const text = clipboard?.getData('text/plain')
  if (!text || !markdown || clipboard!.getData('text/html') || !mayTakePaste(view)) return false
  try {
    const slice = markdown.markdownToSlice(text, view.state.schema)
    if (slice) pasteSlice(view, event, slice)
    return slice !== null
  } catch (error) {
    console.warn('[MarkdownPaste]', error)
    return false
  }
}
