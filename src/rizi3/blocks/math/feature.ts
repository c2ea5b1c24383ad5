import { Radical, SquareRadical } from 'lucide-react'
import type { Feature, HostCommand, MemoAction } from '../../editing/features.ts'
import { translate } from '../../shell/i18n.ts'
import { addStyles } from '../../ui/styleRoot.ts'
import { FormulaEditor } from './FormulaEditor.tsx'
import { MathType } from './formulaEditing.ts'
import { Katex, KatexBlock, readBlockFormula } from './formulas.ts'
import mathStyles from './math.css?inline'

declare module '../../editing/features.ts' {
  interface FeatureActions {
    formula: MemoAction
    blockFormula: MemoAction
  }
}

addStyles(mathStyles, 'blocks')

const nodes = [Katex, KatexBlock]

/** What the user wrote in the host's own field. */
const takeFormula: HostCommand = (editor, { action = 'update', text, id, mathType }) => {
  const attributes = { text: typeof text === 'string' ? text : '', id }
  if (mathType === MathType.BLOCK) editor.commands.handleBlockKatex(action, attributes)
  else editor.commands.handleKatex(action, attributes)
}

const label = () => translate('msg.type.formula')

export const formulas: Feature = {
  extensions: {
    document: () => nodes,
    display: () => nodes,
    comment: () => nodes.map(node => node.configure({ context: 'COMMENT' })),
  },
  blocks: {
    katex: { hasId: false, kind: 'part', isCommentable: true, label, cardActions: ['comment'] },
    katexBlock: {
      hasId: true,
      kind: 'reference',
      isCommentable: true,
      label,
      insertedBy: 'blockFormula',
      cardActions: ['comment'],
    },
  },
  readHtml: {
    // The TeX in what KaTeX has drawn. Pasting makes a formula of it.
    elements: ['math', 'semantics', 'annotation'],
    attributes: ['text', 'openpopover'],
  },
  readMarkdown: readBlockFormula,
  actions: {
    formula: {
      text: 'memo.editor.katex.inline.placeholder',
      icon: Radical,
      isAllowed: ({ state }, { $to } = state.selection) => !$to.parent.type.spec.code,
      request: editor => void editor.chain().focus().createKatex({}, true).run(),
      slash: { keywords: 'math formula equation latex inline 公式 行内 数学' },
    },
    blockFormula: {
      text: 'memo.editor.katex.block.placeholder',
      icon: SquareRadical,
      request: editor => void editor.chain().focus().createBlockKatex({}, true).run(),
      slash: { keywords: 'math formula equation latex block display 公式 块级 数学' },
    },
  },
  hostCommands: { 'editor.insert.math': takeFormula },
  frame: { besideText: FormulaEditor },
}
