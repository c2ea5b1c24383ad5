import { Workflow } from 'lucide-react'
import type { Feature, MemoAction } from '../../editing/features.ts'
import { canInsertCodeDiagram } from '../../editing/keepOutOfCells.ts'
import { onDemand } from '../../ui/onDemand.ts'
import { addStyles } from '../../ui/styleRoot.ts'
import { CodeDiagram, readDiagram } from './codeDiagram.ts'
import diagramStyles from './diagrams.css?inline'
import { DiagramsAsCode } from './diagramsAsCode.ts'

declare module '../../editing/features.ts' {
  interface FeatureActions {
    codeDiagram: MemoAction
  }
}

addStyles(diagramStyles, 'blocks')

export const diagrams: Feature = {
  extensions: {
    document: () => [CodeDiagram],
    display: () => [CodeDiagram],
    comment: () => [DiagramsAsCode],
  },
  blocks: {
    codeDiagram: {
      hasId: true,
      kind: 'component',
      isCommentable: true,
      insertedBy: 'codeDiagram',
      cardActions: ['edit', 'download', 'fullscreen', 'caption', 'comment', 'trash'],
      minCellWidth: 360,
    },
  },
  readMarkdown: readDiagram,
  actions: {
    codeDiagram: {
      text: 'memo.diagram.label',
      icon: Workflow,
      isAllowed: canInsertCodeDiagram,
      run: chain => chain.insertCodeDiagram(),
      slash: { keywords: 'diagram mermaid plantuml uml flowchart 图表 流程图 时序图' },
    },
  },
  hostCommands: {
    'editor.codeDiagram.create'(editor, { languageType, src }) {
      if (!editor.isEditable) return
      const text = (value: unknown) => (typeof value === 'string' ? value : undefined)
      editor.commands.insertCodeDiagram({ languageType: text(languageType), src: text(src) })
    },
  },
  displays: { codeDiagram: onDemand(() => import('./CodeDiagramEditorPage.tsx')) },
}
