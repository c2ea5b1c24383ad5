import { NotebookText } from 'lucide-react'
import type { Feature, MemoAction } from '../../editing/features.ts'
import { hostBus } from '../../shell/bus/hostBus.ts'
import { getCurrentMemoId, isCrossOrgDocument } from '../../shell/config/modes.ts'
import { addStyles } from '../../ui/styleRoot.ts'
import { FlowBlot, MailBlot, SopBlot } from './mailFlowSop.ts'
import { MemoBlot } from './memoBlot.ts'
import { MemoLinkBlot } from './memoLinkBlot.ts'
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

export const objectCards: Feature = {
  extensions: { document: () => nodes, display: () => nodes },
  blocksWithId: nodes.map(({ name }) => name),
  readHtml: { elements: ['surveyblot'], attributes: PLAIN_SURVEY_ATTRIBUTES },
  actions: {
    memo: {
      text: 'common.memo.label',
      icon: NotebookText,
      isAllowed: () => !isCrossOrgDocument(),
      // The host lets the user choose a memo, and answers with the command below.
      request: () => hostBus.emit('editor.memoLink.select', { excludeMemoId: getCurrentMemoId() }),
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
