import { mergeAttributes, Node } from '@tiptap/core'
import { chipClicks, insertChip } from '../../editing/chips.ts'
import type { EditorContext } from '../../editing/editorContext.ts'
import { isCrossOrgDocument } from '../../shell/config/modes.ts'
import { reportMentionClick } from '../../shell/services/mentions.ts'
import { findMentionText, mentionMenu } from './mentionMenu.ts'

interface MentionOptions {
  context: EditorContext
  HTMLAttributes: Record<string, unknown>
}

declare module '@tiptap/core' {
  interface Commands<ReturnType> {
    mention: {
      /** Mentions somebody at the caret, in place of an "@" with a name that was typed there. */
      insertMention: (person: { id: string; label: string; avatar?: string }) => ReturnType
    }
  }
}

const attribute = (name: string) => ({
  default: '',
  parseHTML: (element: HTMLElement) => element.getAttribute(name) ?? '',
  renderHTML: () => ({}),
})

/** "@" and the name of a person. */
export const Mention = Node.create<MentionOptions>({
  name: 'mention',
  group: 'inline',
  inline: true,
  atom: true,
  selectable: true,
  // While the list of people is open, its keys come before those of lists and tables.
  priority: 1000,

  addOptions: () => ({ context: 'DOCUMENT', HTMLAttributes: {} }),
  addAttributes: () => ({
    id: attribute('data-mention-id'),
    label: attribute('data-mention-label'),
    avatar: attribute('data-mention-avatar'),
  }),
  parseHTML: () => [{ tag: 'span[data-type="mention"]' }],
  renderHTML({ node }) {
    const { id, label, avatar } = node.attrs
    const own = {
      'data-type': 'mention',
      'data-mention-id': id,
      'data-mention-label': label,
      'data-mention-avatar': avatar,
      class: 'mention-chip',
    }
    return ['span', mergeAttributes(this.options.HTMLAttributes, own), `@${label}`]
  },
  renderText: ({ node }) => `@${node.attrs.label}`,
  renderMarkdown: node => `@${node.attrs?.label ?? ''}`,

  addCommands() {
    return {
      insertMention:
        ({ id, label, avatar = '' }) =>
        ({ tr }) =>
          !isCrossOrgDocument() &&
          insertChip(tr, this.type.create({ id, label, avatar }), findMentionText(tr.selection)?.range),
    }
  },

  addProseMirrorPlugins() {
    const { editor, type } = this
    const { context } = this.options
    return [
      mentionMenu.createPlugin(editor),
      chipClicks(type, ({ attrs: { id, label } }, chip) => {
        if (isCrossOrgDocument()) return
        const { top, left, width, height } = chip.getBoundingClientRect()
        reportMentionClick({ id, label, context, rect: { top, left, width, height } })
      }),
    ]
  },
})
