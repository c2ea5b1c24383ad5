import { Node } from '@tiptap/core'
import { isRecord } from '../../../common/isRecord.ts'
import { nodeTypePlainLabel } from '../../editing/blockTypes.ts'
import { insertBehindSelection } from '../../editing/commands/insertBehindSelection.ts'
import { cardView } from '../cards/cardView.ts'
import { dataAttributes, numberOr } from '../cards/dataAttributes.ts'
import { audioCardParts } from './audioCard.ts'
import { fileMarkdown } from './fileCard.ts'

declare module '@tiptap/core' {
  interface Commands<ReturnType> {
    audioBlot: {
      insertAudioBlot(attributes: unknown): ReturnType
    }
  }
}

const FIELDS = {
  expireTime: 'data-audio-expire-time',
  fileName: 'data-audio-file-name',
  fileId: 'data-audio-file-id',
  encoding: 'data-audio-encoding',
  type: 'data-audio-type',
  url: 'data-audio-url',
  size: 'data-audio-size',
  avatarUrl: 'data-audio-avatar-url',
  username: 'data-audio-username',
  duration: 'data-audio-duration',
  cardStyle: 'data-audio-card-style',
}

const numberOrText = (text: string) => numberOr(null)(text) ?? text

/** A recording: a voice message of a chat, or a sound file. */
export const AudioBlot = Node.create({
  name: 'audioBlot',
  group: 'block',
  atom: true,
  selectable: true,

  addAttributes: () =>
    dataAttributes({
      ...Object.fromEntries(Object.entries(FIELDS).map(([name, attribute]) => [name, [attribute, '']])),
      expireTime: [FIELDS.expireTime, '', numberOrText, 'number|string'],
      encoding: [FIELDS.encoding, 4, numberOr(4)],
      type: [FIELDS.type, 4, numberOr(4)],
      cardStyle: [FIELDS.cardStyle, 'default'],
    }),

  parseHTML: () => [{ tag: 'div[data-type="audioBlot"]' }],
  renderHTML: ({ node, HTMLAttributes }) => [
    'div',
    { 'data-type': 'audioBlot', ...HTMLAttributes },
    node.attrs.fileName || node.attrs.username || 'Audio',
  ],
  renderMarkdown: ({ attrs = {} }) =>
    fileMarkdown('🎵', { ...attrs, fileName: attrs.fileName || attrs.username || 'Audio' }),
  renderText: () => nodeTypePlainLabel('audioBlot'),

  addCommands() {
    return {
      insertAudioBlot: attributes => props =>
        isRecord(attributes) && insertBehindSelection({ type: this.name, attrs: attributes })(props),
    }
  },

  addNodeView: () =>
    cardView({
      className: 'audio-card',
      hasToolbar: true,
      draw(attributes, { card }) {
        card.dataset.cardStyle = attributes.cardStyle
        return audioCardParts(attributes)
      },
    }),
})
