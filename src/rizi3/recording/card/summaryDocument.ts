import { getSchema, type JSONContent } from '@tiptap/core'
import { MarkdownManager } from '@tiptap/markdown'
import { DOMSerializer, type Schema } from '@tiptap/pm/model'
import { MeetingNoteExtensionKit } from '../../kits/meetingNoteKit.ts'
import type { MeetingCardAttributes } from '../block/attributes.ts'
import { drawTextsForCopiesWith } from '../block/textsForCopies.ts'

let manager: MarkdownManager | undefined

function markdown(): MarkdownManager {
  if (manager) return manager
  manager = new MarkdownManager({ extensions: MeetingNoteExtensionKit() })
  // A single tilde stands between two times: "9:00~12:00". For `false`, marked asks its own tokenizer.
  manager.instance.use({ tokenizer: { del: source => (source.startsWith('~~') ? false : undefined) } })
  return manager
}

let schema: Schema | undefined

/**
 * The document as an editor in the card can show it. One that this build can't read, such as a newer build's, is shown as
 * plain text, and must not be written over.
 */
export function readableDocument(content: JSONContent | null): {
  content: JSONContent | null
  isReadable: boolean
} {
  if (!content) return { content, isReadable: true }
  try {
    schema ??= getSchema(MeetingNoteExtensionKit())
    schema.nodeFromJSON(content)
    return { content, isReadable: true }
  } catch (error) {
    console.warn('[AIMeetingNote] A text of the card is no document', error)
    const texts = textsIn(content)
    return { content: texts.length ? paragraphs(texts) : null, isReadable: !texts.length }
  }
}

function textsIn(node: unknown): string[] {
  const { text, content } = (node ?? {}) as JSONContent
  return [
    ...(text && typeof text === 'string' ? [text] : []),
    ...(Array.isArray(content) ? content.flatMap(textsIn) : []),
  ]
}

const paragraphs = (texts: readonly string[]): JSONContent => ({
  type: 'doc',
  content: texts.map(text => ({ type: 'paragraph', content: [{ type: 'text', text }] })),
})

export function toMarkdown(content: JSONContent): string {
  return markdown().serialize(content)
}

/** The summary as a document. The service writes Markdown only: a document beside it counts while both say the same. */
export function summaryDocument({
  summaryContent,
  summaryContentJSON,
}: Pick<MeetingCardAttributes, 'summaryContent' | 'summaryContentJSON'>): JSONContent | null {
  if (!summaryContent) return summaryContentJSON
  try {
    if (summaryContentJSON && toMarkdown(summaryContentJSON) === summaryContent) return summaryContentJSON
    return markdown().parse(summaryContent)
  } catch (error) {
    console.warn('[AIMeetingNote] The summary is no Markdown', error)
    return paragraphs([summaryContent])
  }
}

drawTextsForCopiesWith(attributes =>
  [summaryDocument(attributes), attributes.notesContent].flatMap(text => {
    const { content } = readableDocument(text)
    if (!content) return []
    const { content: blocks } = schema!.nodeFromJSON(content)
    const place = document.createElement('div')
    DOMSerializer.fromSchema(schema!).serializeFragment(blocks, {}, place)
    return [place]
  }),
)
