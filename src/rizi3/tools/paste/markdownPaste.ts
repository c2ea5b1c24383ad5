import { Extension } from '@tiptap/core'
import { Plugin, PluginKey } from '@tiptap/pm/state'
import type { EditorView } from '@tiptap/pm/view'
import { mayTakePaste, pasteSlice } from './pasteSlice.ts'

/** Set once they have been loaded: a paste can't wait for them. */
let converters: typeof import('./converters.ts') | undefined

/** Turns pasted Markdown into blocks, and HTML of other programs into what a memo can hold. */
export const MarkdownPaste = Extension.create({
  name: 'markdownPaste',
  priority: 1000,

  transformPastedHTML: html => converters?.convertPastedHtml(html) ?? html,

  addProseMirrorPlugins: () => [
    new Plugin({
      key: new PluginKey('markdownPaste'),
      props: {
        handleDOMEvents: {
          focus: () => void loadConverters(),
          paste: (_view, { clipboardData }) => converters?.logClipboardDiagnostics(clipboardData),
        },
        handlePaste: pasteMarkdown,
      },
    }),
  ],
})

/** Without the converters, Markdown is pasted as plain text, and HTML with the looks it has. */
export async function loadConverters() {
  try {
    converters ??= await import('./converters.ts')
  } catch (error) {
    console.warn('[MarkdownPaste]', error)
  }
}

function pasteMarkdown(view: EditorView, event: ClipboardEvent): boolean {
  const { clipboardData } = event
  const text = clipboardData?.getData('text/plain')
  if (!text || !converters || !mayTakePaste(view)) return false
  const html = clipboardData!.getData('text/html')
  if (html && !detectIdePaste(clipboardData!) && !converters.isUnformattedHtml(html)) return false
  try {
    const slice = converters.markdownToSlice(text, view.state.schema)
    if (slice) pasteSlice(view, event, slice)
    return slice !== null
  } catch (error) {
    console.warn('[MarkdownPaste]', error)
    return false
  }
}

/** Whether Markdown comes from a code editor, whose HTML only colours it. Other code becomes a code block. */
function detectIdePaste(clipboard: DataTransfer): boolean {
  return /"mode"\s*:\s*"markdown"/.test(clipboard.getData('vscode-editor-data'))
}
