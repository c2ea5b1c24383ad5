import type { JSONContent } from '@tiptap/core'
import { MarkdownManager } from '@tiptap/markdown'
import { MeetingNoteExtensionKit } from '../../kits/meetingNoteKit.ts'
import type { MeetingCardAttributes } from '../block/attributes.ts'

let manager: MarkdownManager | undefined

function markdown(): MarkdownManager {
  if (manager) return manager
  manager = new MarkdownManager({ extensions: MeetingNoteExtensionKit() })
  // A single tilde stands between two times: "9:00~12:00". For `false`, marked asks its own tokenizer.
  manager.instance.use({ tokenizer: { del: source => (source.startsWith('~~') ? false : undefined) } })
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
