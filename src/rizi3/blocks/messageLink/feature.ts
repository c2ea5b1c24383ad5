import { MessageSquare } from 'lucide-react'
import type { Feature } from '../../editing/features.ts'
import { translate } from '../../shell/i18n.ts'
import { addStyles } from '../../ui/styleRoot.ts'
import messageLinkStyles from './messageLink.css?inline'
import { MessageLinkBlot } from './messageLinkBlot.ts'

addStyles(messageLinkStyles, 'blocks')

export const messageLinks: Feature = {
  extensions: { document: () => [MessageLinkBlot], display: () => [MessageLinkBlot] },
  blocks: {
    messageLinkBlot: {
      hasId: true,
      kind: 'component',
      isCommentable: true,
      label: () => translate('memo.message.link.placeholder'),
      icon: MessageSquare,
      cardActions: ['comment', 'trash'],
      hasOwnTools: true,
    },
  },
  readHtml: { elements: ['messagelinkblot'] },
}
