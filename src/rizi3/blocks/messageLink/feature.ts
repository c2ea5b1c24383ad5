import type { Feature } from '../../editing/features.ts'
import { addStyles } from '../../ui/styleRoot.ts'
import messageLinkStyles from './messageLink.css?inline'
import { MessageLinkBlot } from './messageLinkBlot.ts'

addStyles(messageLinkStyles, 'blocks')

export const messageLinks: Feature = {
  extensions: { document: () => [MessageLinkBlot], display: () => [MessageLinkBlot] },
  blocksWithId: ['messageLinkBlot'],
  readHtml: {
    elements: ['messagelinkblot'],
    attributes: [
      'data-href',
      'data-link-id',
      'data-display-mode',
      'data-status',
      'data-source',
      'data-preview',
    ],
  },
}
