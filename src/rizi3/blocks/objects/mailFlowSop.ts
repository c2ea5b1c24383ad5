import { ListChecks, Mail, Workflow } from 'lucide-react'
import { inBrackets } from '../../editing/content/markdownLink.ts'
import { translate } from '../../shell/i18n.ts'
import { dataAttributes, OBJECT_TYPE } from '../cards/dataAttributes.ts'
import { insertCard, objectCard } from './objectCard.ts'

declare module '@tiptap/core' {
  interface Commands<ReturnType> {
    mailBlot: { insertMailBlot(attributes?: unknown): ReturnType }
    flowBlot: { insertFlowBlot(attributes?: unknown): ReturnType }
    sopBlot: { insertSOPBlot(attributes?: unknown): ReturnType }
  }
}

export const MailBlot = objectCard({
  name: 'mailBlot',
  className: 'mail-blot-wrap',
  attributes: dataAttributes({
    title: ['data-title', '标题'],
    content: ['data-content', '内容'],
    emailId: ['data-email-id', ''],
    emailType: ['data-email-type', null, undefined, OBJECT_TYPE],
    type: ['data-blot-type', null, undefined, OBJECT_TYPE],
  }),
  preview: ({ type, title, content, emailType, emailId }) => ({ type, title, content, emailType, emailId }),
  Icon: Mail,
  label: () => translate('memo.card.mail.label'),
  isSelectedByClick: true,
  commands: () => ({ insertMailBlot: insertCard('mailBlot') }),
})

export const FlowBlot = objectCard({
  name: 'flowBlot',
  className: 'flow-blot-wrap',
  attributes: dataAttributes({
    title: ['data-flow-blot-title', ''],
    content: ['data-flow-blot-content', ''],
    shareId: ['data-flow-blot-share-id', ''],
    roomId: ['data-flow-blot-room-id', ''],
    msgId: ['data-flow-blot-msg-id', ''],
    stateBase64: ['data-flow-blot-state-base64', ''],
    type: ['data-flow-blot-type', null, undefined, OBJECT_TYPE],
  }),
  markdown: ({ title }) => `[flow: ${inBrackets(title ?? 'Flow')}]()`,
  preview: ({ type, title, content, shareId, roomId, msgId, stateBase64 }) => ({
    type,
    title,
    flowRoom: { shareId, roomId, msgId, title, content },
    memoContentVo: { stateBase64 },
  }),
  Icon: Workflow,
  label: () => translate('memo.card.flow.label'),
  commands: () => ({ insertFlowBlot: insertCard('flowBlot') }),
})

export const SopBlot = objectCard({
  name: 'sopBlot',
  className: 'sop-blot-wrap',
  attributes: dataAttributes({
    title: ['data-sop-blot-title', ''],
    content: ['data-sop-blot-content', ''],
    sopId: ['data-sop-blot-sop-id', ''],
    msgId: ['data-sop-blot-msg-id', ''],
    stateBase64: ['data-sop-blot-state-base64', ''],
    type: ['data-sop-blot-type', null, undefined, OBJECT_TYPE],
  }),
  markdown: ({ title }) => `[sop: ${inBrackets(title ?? 'SOP')}]()`,
  preview: ({ type, title, sopId, msgId, stateBase64 }) => ({
    type,
    title,
    sopId,
    msgId,
    memoContentVo: { stateBase64 },
  }),
  Icon: ListChecks,
  label: () => 'SOP',
  hasToolbar: false,
  commands: () => ({ insertSOPBlot: insertCard('sopBlot') }),
})
