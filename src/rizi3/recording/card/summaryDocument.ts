import type { JSONContent } from '@tiptap/core'
import { MarkdownManager } from '@tiptap/markdown'
import { MeetingNoteExtensionKit } from '../../kits/meetingNoteKit.ts'
import type { MeetingCardAttributes } from '../block/attributes.ts'

let manager: MarkdownManager | undefined

function markdown(): MarkdownManager {
  manager ??= new MarkdownManager({ extensions: MeetingNoteExtensionKit() })
  return manager
}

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
    return {
      type: 'doc',
      content: [{ type: 'paragraph', content: [{ type: 'text', text: summaryContent }] }],
    }
  }
}
