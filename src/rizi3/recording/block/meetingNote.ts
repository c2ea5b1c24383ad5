import { mergeAttributes, Node as TiptapNode } from '@tiptap/core'
import { Fragment, type Node, Slice } from '@tiptap/pm/model'
import { Plugin } from '@tiptap/pm/state'
import type * as Y from 'yjs'
import { randomId } from '../../../common/randomId.ts'
import { insertBehindSelection } from '../../editing/commands/insertBehindSelection.ts'
import { createNodeDropGuard } from '../../editing/createNodeDropGuard.ts'
import { getEditorSharedDoc } from '../../editing/yjs/sharedDocument.ts'
import { translate } from '../../shell/i18n.ts'
import { readSentences } from '../transcript/cardTranscript.ts'
import {
  ATTRIBUTE_KINDS,
  cardIdOf,
  DEFAULT_ATTRIBUTES,
  findMeetingCard,
  MEETING_CARD,
  type MeetingCardAttributes,
} from './attributes.ts'
import { repairDuplicateCardIds } from './cardIds.ts'
import { MeetingCardView, StaticMeetingCardView } from './MeetingCardView.tsx'
import { canInsertAIMeeting, isInsideCellOrColumn } from './meetingCards.ts'
import { createMeetingNoteNodeView } from './sharedCardNodeView.ts'
import { textsForCopies } from './textsForCopies.ts'

declare module '@tiptap/core' {
  interface Commands<ReturnType> {
    aiMeetingNote: {
      /** Puts a new meeting card at the selection. */
      createAIMeetingNote(): ReturnType
    }
  }
}

interface MeetingNoteOptions {
  /** Shows what the card holds, and offers nothing. */
  isStatic: boolean
}

/** The block of an AI meeting note. */
export const MeetingNote = TiptapNode.create<MeetingNoteOptions>({
  name: MEETING_CARD,
  group: 'block',
  atom: true,
  selectable: true,
  // Else no text in it could be selected: the block handle moves the card.
  draggable: false,

  addOptions: () => ({ isStatic: false }),

  addAttributes() {
    return Object.fromEntries(
      Object.entries(DEFAULT_ATTRIBUTES).map(([name, value]) => [
        name,
        { default: value, rendered: false, validate: ATTRIBUTE_KINDS[name as keyof MeetingCardAttributes] },
      ]),
    )
  },

  parseHTML() {
    return [
      {
        tag: `div[data-type="${MEETING_CARD}"]`,
        getAttrs: element => readAttributes(element.getAttribute('data-meeting')),
      },
    ]
  },

  renderHTML({ node, HTMLAttributes }) {
    const set = Object.entries(node.attrs).filter(([, value]) => value !== null)
    const attributes = {
      'data-type': MEETING_CARD,
      'data-card-id': cardIdOf(node),
      'data-meeting': JSON.stringify(Object.fromEntries(set)),
    }
    // Other programs paste the texts.
    const texts = textsForCopies(node.attrs as MeetingCardAttributes)
    return [
      'div',
      mergeAttributes(HTMLAttributes, attributes),
      ['p', translate('memo.meeting.note')],
      ...texts,
    ]
  },

  renderMarkdown({ attrs }) {
    const { summaryContent, notesContentText } = (attrs ?? {}) as Partial<MeetingCardAttributes>
    return [`**${translate('memo.meeting.note')}**`, summaryContent, notesContentText]
      .filter(Boolean)
      .join('\n\n')
  },

  renderText({ node }) {
    const { summaryContent, notesContentText } = node.attrs as MeetingCardAttributes
    return [translate('memo.meeting.note'), summaryContent, notesContentText].filter(Boolean).join('\n')
  },

  addCommands() {
    return {
      createAIMeetingNote: () => props => {
        if (!canInsertAIMeeting(props.editor)) return false
        return insertBehindSelection({ type: MEETING_CARD, attrs: { cardId: randomId() } })(props)
      },
    }
  },

  addNodeView() {
    return createMeetingNoteNodeView(this.options.isStatic ? StaticMeetingCardView : MeetingCardView)
  },

  addProseMirrorPlugins() {
    const { editor } = this
    return [
      new Plugin({
        props: {
          handleDrop: createNodeDropGuard(MEETING_CARD, isInsideCellOrColumn),
          transformCopied: slice => withTranscripts(slice, getEditorSharedDoc(editor)),
          transformPasted(slice, { state, dragging }) {
            // A block that is being moved keeps its id: the one in the old place is about to go.
            if (dragging?.move) return slice
            const content = repairDuplicateCardIds(
              slice.content,
              MEETING_CARD,
              isInsideCellOrColumn(state.selection.$from),
              new Set(),
              cardId => !findMeetingCard(state.doc, cardId),
            )
            return content === slice.content
              ? slice
              : new Slice(
                  content,
                  Math.min(slice.openStart, openDepth(content, 'firstChild')),
                  Math.min(slice.openEnd, openDepth(content, 'lastChild')),
                )
          },
        },
      }),
    ]
  },
})

function readAttributes(text: string | null): Partial<MeetingCardAttributes> {
  try {
    const stored = JSON.parse(text ?? '{}') as Record<string, unknown>
    return Object.fromEntries(Object.entries(stored).filter(([name]) => name in DEFAULT_ATTRIBUTES))
  } catch {
    return {}
  }
}

/** A transcript belongs to its card's id, and a copy gets a new one: the sentences go with the block. */
function withTranscripts(slice: Slice, document: Y.Doc | undefined): Slice {
  const copy = (content: Fragment): Fragment => {
    const nodes: Node[] = []
    content.forEach(node => {
      if (node.type.name !== MEETING_CARD) {
        nodes.push(node.isLeaf ? node : node.copy(copy(node.content)))
        return
      }
      const sentences = readSentences(document, cardIdOf(node), node.attrs.transcriptContent)
      const transcriptContent = sentences.length ? JSON.stringify(sentences) : null
      nodes.push(node.type.create({ ...node.attrs, transcriptContent }, null, node.marks))
    })
    return Fragment.from(nodes)
  }
  const hasCard = findMeetingCard(slice.content)
  return hasCard ? new Slice(copy(slice.content), slice.openStart, slice.openEnd) : slice
}

/** How deep the content can be open at one of its ends. */
function openDepth(content: Fragment, end: 'firstChild' | 'lastChild'): number {
  const node = content[end]
  return node && !node.isLeaf && !node.isText ? 1 + openDepth(node.content, end) : 0
}
