import { type TextKey, translate } from '../../shell/i18n.ts'

const MESSAGE_TYPES: Readonly<Record<string, number>> = {
  image: 2,
  video: 3,
  audioBlot: 4,
  fileCard: 5,
  memoBlot: 13,
  memoLinkBlot: 13,
  surveyBlot: 64,
}

const KEYS: Readonly<Record<string, TextKey>> = {
  subpageIndex: 'memo.subpage.index.label',
  messageLinkBlot: 'memo.message.link.placeholder',
  mailBlot: 'memo.card.mail.placeholder',
  flowBlot: 'memo.card.flow.placeholder',
  sopBlot: 'memo.card.sop.placeholder',
  katex: 'msg.type.formula',
  katexBlock: 'msg.type.formula',
  mindMap: 'msg.type.mindmap',
}

/** What stands for a block without text in quotes, searches and plain text, such as "[Image]". */
export function nodeTypePlainLabel(type: string): string {
  const msgType = MESSAGE_TYPES[type]
  if (msgType) return translate('chat.msg.type.upper.bracket.title', { msgType })
  if (type === 'gridTable') return `[${translate('memo.database.label')}]`
  return KEYS[type] ? translate(KEYS[type]) : ''
}
