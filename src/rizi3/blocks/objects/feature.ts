import { ClipboardList, ListChecks, Mail, NotebookText, Workflow } from 'lucide-react'
import { messageTypeLabel } from '../../editing/blockTypes.ts'
import type { BlockType, Feature, MemoAction } from '../../editing/features.ts'
import { hostBus } from '../../shell/bus/hostBus.ts'
import { getCurrentMemoId, isCrossOrgDocument } from '../../shell/config/modes.ts'
import { translate } from '../../shell/i18n.ts'
import { addStyles } from '../../ui/styleRoot.ts'
import { FlowBlot, MailBlot, SopBlot } from './mailFlowSop.ts'
import { MemoBlot } from './memoBlot.ts'
import { MemoLinkBlot, readMemoLink } from './memoLinkBlot.ts'
import objectStyles from './objects.css?inline'
import { PLAIN_SURVEY_ATTRIBUTES, SurveyBlot } from './surveyBlot.ts'

declare module '../../editing/features.ts' {
  interface FeatureActions {
    memo: MemoAction
  }
}

declare module '../../shell/bus/hostEvents.ts' {
  interface ToHost {
    'editor.memoLink.select': { excludeMemoId: string }
  }
}

addStyles(objectStyles, 'blocks')

const nodes = [MemoBlot, MemoLinkBlot, MailBlot, FlowBlot, SopBlot, SurveyBlot]

const reference: BlockType = {
  hasId: true,
  kind: 'reference',
  isCommentable: true,
  cardActions: ['comment', 'trash'],
}

const memo: BlockType = {
  ...reference,
  kind: 'component',
  label: messageTypeLabel(13),
  insertedBy: 'memo',
  minCellWidth: 360,
  hasOwnTools: true,
}

export const objectCards: Feature = {
  extensions: { document: () => nodes, display: () => nodes },
  blocks: {
    memoBlot: memo,
    memoLinkBlot: memo,
    mailBlot: {
      ...reference,
      label: () => translate('memo.card.mail.placeholder'),
      icon: Mail,
      hasOwnTools: true,
    },
    flowBlot: {
      ...reference,
      label: () => translate('memo.card.flow.placeholder'),
      icon: Workflow,
      minCellWidth: 260,
    },
    sopBlot: {
      hasId: true,
      kind: 'component',
      isCommentable: true,
      label: () => translate('memo.card.sop.placeholder'),
      icon: ListChecks,
    },
    surveyBlot: { ...reference, label: messageTypeLabel(64), icon: ClipboardList },
  },
  readHtml: { elements: ['surveyblot'], attributes: PLAIN_SURVEY_ATTRIBUTES },
  readMarkdown: readMemoLink,
  actions: {
    memo: {
      text: 'common.memo.label',
      icon: NotebookText,
      isAllowed: () => !isCrossOrgDocument(),
      // The host lets the user choose a memo, and answers with the command below.
      request: () => hostBus.emit('editor.memoLink.select', { excludeMemoId: getCurrentMemoId() }),
      slash: { keywords: 'memo link 备忘录 笔记 引用' },
    },
  },
  hostCommands: {
    'editor.insert.memoLink'(editor, { memoId, title, summary }) {
      if (!editor.isEditable || typeof memoId !== 'string' || !memoId) return
      const text = (value: unknown) => (typeof value === 'string' ? value : '')
      editor
        .chain()
        .focus()
        .insertMemoLink({ memoId, title: text(title), summary: text(summary) })
        .run()
    },
  },
}
