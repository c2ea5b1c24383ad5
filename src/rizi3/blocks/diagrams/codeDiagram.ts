import { type CommandProps, Node } from '@tiptap/core'
import { type Node as ProseMirrorNode, Slice } from '@tiptap/pm/model'
import { Plugin } from '@tiptap/pm/state'
import { ReactNodeViewRenderer } from '@tiptap/react'
import { insertBehindSelection } from '../../editing/commands/insertBehindSelection.ts'
import { completeContent } from '../../editing/content/contentAs.ts'
import { fencedCode } from '../../editing/content/fencedCode.ts'
import type { MarkdownBlock, ReadBlock } from '../../editing/content/markdownBlock.ts'
import { isInCell, keepOutOfCells } from '../../editing/keepOutOfCells.ts'
import { keepToBlock } from '../../editing/view/keepToBlock.ts'
import { Platform } from '../../shell/platform.ts'
import { appendMarkdownDescription } from '../caption/appendMarkdownDescription.ts'
import { dataAttributes } from '../cards/dataAttributes.ts'
import { CodeDiagramView } from './card/CodeDiagramView.tsx'
import {
  DEFAULT_DIAGRAM_LANGUAGE,
  diagramLanguageName,
  diagramLanguageOf,
  FIRST_SOURCES,
} from './source/diagramLanguages.ts'
import { hydrateCodeDiagramSlice } from './source/sidecar.ts'

interface NewDiagram {
  languageType?: string
  src?: string
}

declare module '@tiptap/core' {
  interface Commands<ReturnType> {
    codeDiagram: {
      /** Inserts a diagram, else with an example, and a paragraph after it. Tables take none. */
      insertCodeDiagram(diagram?: NewDiagram): ReturnType
    }
  }
}

/** A diagram that is drawn from a text. */
export const CodeDiagram = Node.create({
  name: 'codeDiagram',
  // Its fenced blocks are code, too.
  priority: 305,
  group: 'block',
  atom: true,
  selectable: true,
  draggable: !Platform.isApp(),

  addAttributes: () =>
    dataAttributes({
      src: ['data-diagram-src', ''],
      languageType: ['data-diagram-lang', DEFAULT_DIAGRAM_LANGUAGE, text => text || DEFAULT_DIAGRAM_LANGUAGE],
      lastEditTime: ['data-diagram-last-edit', 0, text => Number(text) || 0],
      desc: ['data-desc', null, text => text || null],
    }),

  parseHTML: () => [{ tag: 'div[data-type="codeDiagram"]' }],
  // Other programs paste its source.
  renderHTML: ({ node, HTMLAttributes }) => [
    'div',
    { 'data-type': 'codeDiagram', ...HTMLAttributes },
    ['pre', String(node.attrs.src ?? '')],
  ],
  renderText: ({ node }) => diagramLabel(node),

  renderMarkdown({ attrs = {} }) {
    const language = attrs.languageType || DEFAULT_DIAGRAM_LANGUAGE
    return appendMarkdownDescription(fencedCode(String(attrs.src ?? ''), language), attrs.desc)
  },

  addCommands: () => ({ insertCodeDiagram: diagram => props => insertCodeDiagram(props, diagram) }),

  addNodeView: () => {
    const draw = ReactNodeViewRenderer(CodeDiagramView, {
      className: 'node-codeDiagram',
      stopEvent: ({ event: { target } }) =>
        target instanceof Element &&
        target.closest('.code-diagram-scroll, .block-caption, button, a') !== null,
      ignoreMutation: () => true,
    })
    return props => keepToBlock(draw(props), props.node)
  },

  addProseMirrorPlugins() {
    const { editor } = this
    return [
      new Plugin({ props: { transformCopied: slice => hydrateCodeDiagramSlice(editor, slice) } }),
      ...keepOutOfCells(this.name, 'codeDiagramTableCellGuard'),
    ]
  },
})

completeContent((editor, content) =>
  content.copy(hydrateCodeDiagramSlice(editor, new Slice(content.content, 0, 0)).content),
)

/** What stands for a diagram in quotes and plain text. */
const diagramLabel = ({ attrs }: ProseMirrorNode) => `[${diagramLanguageName(attrs.languageType)}]`

function insertCodeDiagram(props: CommandProps, { languageType, src }: NewDiagram = {}): boolean {
  const { tr, editor, dispatch } = props
  if (isInCell(tr.selection.$to)) {
    console.warn('[insertCodeDiagram] blocked: 表格内不支持插入图表')
    return false
  }
  const language = diagramLanguageOf(languageType)
  if (languageType && !language)
    console.warn('[insertCodeDiagram] 不支持的 languageType，已按默认语法新建：', languageType)
  const attrs = {
    src: src ?? FIRST_SOURCES[language ?? DEFAULT_DIAGRAM_LANGUAGE],
    languageType: language ?? DEFAULT_DIAGRAM_LANGUAGE,
    lastEditTime: Date.now(),
  }
  const isInserted = insertBehindSelection([{ type: 'codeDiagram', attrs }, { type: 'paragraph' }])(props)
  if (isInserted && dispatch && Platform.isIOS()) setTimeout(() => editor.commands.blur())
  return isInserted
}

/** Reads a diagram: code in one of the languages for them. */
export function readDiagram({ node, schema }: MarkdownBlock): ReadBlock | null {
  const { codeDiagram } = schema.nodes
  const languageType = node.type === 'code' && diagramLanguageOf(node.lang)
  if (!languageType || !codeDiagram || !node.value.trim()) return null
  return { node: codeDiagram.create({ src: node.value, languageType, lastEditTime: 0 }) }
}
