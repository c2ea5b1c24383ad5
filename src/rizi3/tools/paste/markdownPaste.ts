import { Extension } from '@tiptap/core'
import { Fragment, type ResolvedPos, Slice } from '@tiptap/pm/model'
import { Plugin, PluginKey, Selection } from '@tiptap/pm/state'
import type { EditorView } from '@tiptap/pm/view'
import { relativeEndAt, resolveRelativePosition } from '../../editing/yjs/relativePositions.ts'
import { mayTakePaste, pasteSlice } from './pasteSlice.ts'

/** Undefined until they have been loaded, null when that failed. */
let converters: typeof import('./converters.ts') | null | undefined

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
          beforeinput: pasteFromKeyboard,
          paste: (_view, { clipboardData }) => converters?.logClipboardDiagnostics(clipboardData),
        },
        handlePaste: pasteMarkdown,
        clipboardTextParser: parseLines,
      },
    }),
  ],
})

/** One promise for all that is pasted meanwhile, which keeps its order. */
let loading: Promise<void> | undefined

/** Without the converters, Markdown is pasted as plain text, and HTML with the looks it has. */
export function loadConverters(): Promise<void> {
  loading ??= import('./converters.ts').then(
    loaded => {
      converters = loaded
    },
    error => {
      converters = null
      loading = undefined
      console.warn('[MarkdownPaste]', error)
    },
  )
  return loading
}

/**
 * Pastes again once the converters are there, before what has been typed meanwhile. By then the browser has emptied the
 * clipboard of the event.
 */
async function pasteLater(view: EditorView, given: DataTransfer) {
  const clipboardData = new DataTransfer()
  for (const type of given.types) clipboardData.setData(type, given.getData(type))
  const place = relativeEndAt(view.state, view.state.selection.from)
  await loadConverters()
  if (view.isDestroyed) return
  const paste = () =>
    view.dom.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true }))
  const { doc, selection } = view.state
  const from = place && resolveRelativePosition(view.state, place)
  if (from === null || from >= selection.from || !selection.empty) return paste()
  const select = (position: number) =>
    view.dispatch(view.state.tr.setSelection(Selection.near(view.state.doc.resolve(position))))
  select(from)
  paste()
  select(view.state.doc.content.size - (doc.content.size - selection.from))
}

/** Pastes the lines that a phone's keyboard writes from its own clipboard. Chromium would leave the caret before their end. */
function pasteFromKeyboard(view: EditorView, event: InputEvent): boolean {
  if (event.inputType !== 'insertText' || !event.data?.includes('\n')) return false
  event.preventDefault()
  return view.pasteText(event.data)
}

function pasteMarkdown(view: EditorView, event: ClipboardEvent): boolean {
  const { clipboardData } = event
  const text = clipboardData?.getData('text/plain')
  if (!text || !mayTakePaste(view)) return false
  if (converters === undefined && event.isTrusted) {
    void pasteLater(view, clipboardData!)
    return true
  }
  const html = clipboardData!.getData('text/html')
  const language = detectIdePaste(clipboardData!)
  const isText = language ? language === 'markdown' : !html || converters?.isUnformattedHtml(html)
  if (!converters || !isText) return false
  try {
    const slice = converters.markdownToSlice(text, view.state.schema)
    const plain = slice ? null : converters.escapedText(text)
    if (slice) pasteSlice(view, slice)
    else if (plain !== null) view.pasteText(plain)
    return slice !== null || plain !== null
  } catch (error) {
    console.warn('[MarkdownPaste]', error)
    return false
  }
}

/** Plain text with its empty lines, which ProseMirror's own parser leaves out. It looks as the next letter would. */
function parseLines(text: string, $context: ResolvedPos, _isPlain: boolean, { state }: EditorView): Slice {
  const { schema } = $context.doc.type
  const marks = state.storedMarks ?? $context.marks()
  const written = text.replace(/\r\n?/g, '\n')
  // Where all lines stand apart, as the paragraphs of Markdown do, one empty line only parts them.
  const isApart = !/\S[ \t]*\n[ \t]*\S/.test(written)
  const lines = written.split(isApart ? /\n\n?/ : '\n')
  const paragraphs = lines.map(line =>
    schema.nodes.paragraph.create(null, line ? schema.text(line, marks) : null),
  )
  return Slice.maxOpen(Fragment.from(paragraphs))
}

/** The language of what was copied in a code editor, whose HTML only colours it. Tiptap makes a code block of it. */
function detectIdePaste(clipboard: DataTransfer): string | undefined {
  return /"mode"\s*:\s*"([^"]+)"/.exec(clipboard.getData('vscode-editor-data'))?.[1]
}
