import type { Editor } from '@tiptap/core'
import { MarkdownManager } from '@tiptap/markdown'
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

function toMarkdown(content: Node, editor: Editor): string {
  try {
    const writer =
      editor.markdown ??
      writers.get(editor) ??
      new MarkdownManager({ extensions: editor.extensionManager.baseExtensions })
    writers.set(editor, writer)
    return writer.serialize(content.toJSON())
  } catch (error) {
    console.warn('[getSelectionMarkdown] markdown 序列化失败，回退为纯文本:', error)
    return plainText(content.content)
  }
}

const writers = new WeakMap<Editor, MarkdownManager>()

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
