import type { Editor } from '@tiptap/core'
import { DOMSerializer, type Node } from '@tiptap/pm/model'
import { plainText } from './leafText.ts'

const FORMS = { markdown: toMarkdown, html: toHtml, text: ({ content }: Node) => plainText(content) }

/** The form in which somebody outside the editor gets the content of a memo. */
export type ContentFormat = keyof typeof FORMS

type Completion = (editor: Editor, content: Node) => Node

const completions: Completion[] = []

/** Has `contentAs` fill in what a block keeps elsewhere in the shared document. */
export function completeContent(completion: Completion) {
  completions.push(completion)
}

/** Anything but one of the other forms means Markdown. */
export function toContentFormat(format: unknown): ContentFormat {
  return format === 'html' || format === 'text' ? format : 'markdown'
}

/** The whole memo, or what was taken from it, for somebody outside the editor. */
export function contentAs(editor: Editor, format: ContentFormat, content = editor.state.doc): string {
  const complete = completions.reduce((node, completion) => completion(editor, node), content)
  return FORMS[format](complete, editor)
}

let markdown: typeof import('./writeMarkdown.ts') | undefined

/** Loads what `contentAs` needs for Markdown. */
export async function loadMarkdown(): Promise<void> {
  try {
    markdown ??= await import('./writeMarkdown.ts')
  } catch (error) {
    console.warn('[getSelectionMarkdown] Markdown could not be loaded', error)
  }
}

/** Calls back as soon as `contentAs` knows the format: at once, except for the first Markdown. */
export function whenFormatIsReady(format: ContentFormat, run: () => void) {
  if (format !== 'markdown' || markdown) run()
  else void loadMarkdown().then(run)
}

function toMarkdown(content: Node, editor: Editor): string {
  try {
    return markdown!.writeMarkdown(content, editor)
  } catch (error) {
    console.warn('[getSelectionMarkdown] markdown 序列化失败，回退为纯文本:', error)
    return plainText(content.content)
  }
}

/** Ids stay inside: whoever pastes this makes new blocks. */
function toHtml(content: Node): string {
  const place = document.implementation.createHTMLDocument().createElement('div')
  const { schema } = content.type
  DOMSerializer.fromSchema(schema).serializeFragment(
    content.content,
    { document: place.ownerDocument },
    place,
  )
  for (const element of place.querySelectorAll('[data-id]')) element.removeAttribute('data-id')
  return place.innerHTML
}
