import { type CommandProps, InputRule, Node, type RawCommands } from '@tiptap/core'
import type { Node as ProseMirrorNode } from '@tiptap/pm/model'
import { NodeSelection } from '@tiptap/pm/state'
import { Radical } from 'lucide-react'
import { mergeWords } from '../../../common/mergeText.ts'
import { randomId } from '../../../common/randomId.ts'
import { nodeTypePlainLabel } from '../../editing/blockTypes.ts'
import { insertBehindSelection } from '../../editing/commands/insertBehindSelection.ts'
import { writeOnBehind } from '../../editing/commands/writeOnBehind.ts'
import type { MarkdownBlock, ReadBlock } from '../../editing/content/markdownBlock.ts'
import { findSigns } from '../../editing/keyboard/inputRules.ts'
import { uniqueInlineIds } from '../../editing/uniqueInlineIds.ts'
import { type TextKey, translate } from '../../shell/i18n.ts'
import { retryImport } from '../../shell/retryImport.ts'
import { iconElement } from '../../ui/iconElement.ts'
import { part } from '../../ui/part.ts'
import { type CardContext, cardView } from '../cards/cardView.ts'
import {
  askedFormulas,
  askHost,
  editFormula,
  editsInPage,
  formulasIn,
  pendingMathEdit,
} from './formulaEditing.ts'
import { isInlineFormula } from './isInlineFormula.ts'

type Formula = Record<string, unknown>

declare module '@tiptap/core' {
  interface Commands<ReturnType> {
    katex: {
      createKatex(attributes?: Formula, asksHost?: boolean): ReturnType
      updateKatex(attributes: Formula): ReturnType
      /** The host's answer: "create" or "update". */
      handleKatex(action: unknown, attributes: Formula): ReturnType
    }
    katexBlock: {
      createBlockKatex(attributes?: Formula, asksHost?: boolean): ReturnType
      updateBlockKatex(attributes: Formula): ReturnType
      handleBlockKatex(action: unknown, attributes: Formula): ReturnType
    }
  }
}

/** `context` "COMMENT" shows formulas without editing them. */
interface FormulaOptions {
  context: 'DOCUMENT' | 'COMMENT'
}

/** A formula within a line. */
export const Katex = formulaNode('katex', 'memo.editor.katex.inline.placeholder').extend({
  inline: true,
  group: 'inline',

  renderMarkdown({ attrs = {} }) {
    const source = String(attrs.text ?? '').trim()
    return source && `$${source.replaceAll('$', '\\$')}$`
  },

  addCommands: () => formulaCommands('katex', ['createKatex', 'updateKatex', 'handleKatex']),

  addProseMirrorPlugins() {
    return [uniqueInlineIds(this.type)]
  },

  // An input rule leaves code alone, and Backspace gives back what was typed.
  addInputRules() {
    const { type } = this
    return [
      new InputRule({
        find: findSigns(/(?:^|[^$])(\$([^$\n]+)\$)$/),
        handler({ state, range, match: [, source] }) {
          const { nodeBefore } = state.doc.resolve(range.from)
          if (!isInlineFormula(source, nodeBefore?.text?.at(-1))) return null
          state.tr.replaceWith(range.from, range.to, type.create({ text: source, id: randomId() }))
        },
      }),
    ]
  },
})

/** A formula as a block of its own. */
export const KatexBlock = formulaNode('katexBlock', 'memo.editor.katex.block.placeholder').extend({
  group: 'block',
  draggable: true,

  renderMarkdown({ attrs = {} }) {
    const source = String(attrs.text ?? '').trim()
    return source && `$$\n${source}\n$$`
  },

  addCommands: () =>
    formulaCommands('katexBlock', ['createBlockKatex', 'updateBlockKatex', 'handleBlockKatex']),

  addInputRules() {
    const { type } = this
    return [
      new InputRule({
        find: /\$\$(.*?[^\s$].*?)\$\$$/,
        handler({ state, chain, range, match: [, source] }) {
          const formula = { type: type.name, attrs: { text: source.trim(), id: randomId() } }
          // It takes the place of a line that held nothing else.
          chain().deleteRange(range).insertContent(formula).run()
          writeOnBehind(state.tr)
        },
      }),
    ]
  },
})

/** Reads a formula between double dollar signs. If nothing closed them, it would be all that follows. */
export function readBlockFormula({ node, source, schema }: MarkdownBlock): ReadBlock | null {
  const { katexBlock, katex, paragraph } = schema.nodes
  const text = node.type === 'math' && node.value.trim()
  if (!text || !/\n[ >\t]*\$\$+\s*$/.test(source)) return null
  if (katexBlock) return { node: katexBlock.create({ text }) }
  return katex ? { node: paragraph.create(null, katex.create({ text })) } : null
}

function formulaNode(name: 'katex' | 'katexBlock', placeholder: TextKey) {
  const isBlock = name === 'katexBlock'
  return Node.create<FormulaOptions>({
    name,
    atom: true,
    selectable: true,

    addOptions: () => ({ context: 'DOCUMENT' }),

    addAttributes: () => ({
      text: {
        default: '',
        parseHTML: element => element.getAttribute('text') ?? element.getAttribute('data-text'),
      },
      ...(!isBlock && {
        openPopover: { default: false, parseHTML: element => element.getAttribute('openPopover') === 'true' },
      }),
      id: { default: '' },
    }),

    // What KaTeX draws has its text beside the MathML, too.
    parseHTML: () => [{ tag: `[data-type="${name}"]` }, { tag: 'math', ignore: true }],
    renderHTML: ({ node, HTMLAttributes }) => {
      const { text } = node.attrs
      const fixed = { class: 'atomic-content-wrapper', 'data-type': name, 'data-text': text }
      return [isBlock ? 'div' : 'span', { ...HTMLAttributes, ...fixed }, text]
    },
    renderText: () => nodeTypePlainLabel(name),
    extendNodeSchema: extension =>
      extension.name === name ? { copiedText: ({ attrs }: ProseMirrorNode) => attrs.text } : {},

    addNodeView() {
      const isEdited = this.options.context !== 'COMMENT'
      return cardView({
        className: 'atomic-content-wrapper formula',
        isInline: !isBlock,
        hasToolbar: isEdited,
        start: context => (isEdited ? startFormula(context) : undefined),
        draw: ({ text }) => drawFormula(String(text ?? ''), isBlock, placeholder),
      })
    },
  })
}

function startFormula({ editor, getPos, card, node }: CardContext) {
  const open = () => {
    const position = getPos()
    if (position !== undefined) editFormula(editor, position, card)
  }
  card.addEventListener('click', open)
  // It has just been inserted here, and is not in the page yet.
  if (pendingMathEdit.delete(node().attrs.id)) setTimeout(() => card.isConnected && open())
  return undefined
}

/** The formula as it is written in books, as soon as that can be drawn. */
function drawFormula(text: string, isBlock: boolean, placeholder: TextKey): HTMLElement[] {
  const source = text.trim()
  if (!source)
    return [part('span', 'formula-placeholder', [iconElement(Radical, 16), translate(placeholder)])]
  const formula = part('span', 'formula-content', [source], {
    role: 'math',
    'aria-label': source,
    'aria-busy': 'true',
  })
  void retryImport(() => import('./typeset.ts')).then(({ typesetFormula }) => {
    formula.ariaBusy = null
    try {
      formula.innerHTML = typesetFormula(source, isBlock)
    } catch (error) {
      formula.title = (error as Error).message
      console.error(`[${isBlock ? 'KatexBlock' : 'Katex'}] 渲染失败，降级为源码展示：`, error)
    }
  })
  return [formula]
}

/** The commands of one kind of formula. In an editor that only shows, each does nothing and reports true. */
function formulaCommands(
  name: 'katex' | 'katexBlock',
  [create, update, handle]: readonly (keyof RawCommands)[],
): Partial<RawCommands> {
  const inEditable = (run: (props: CommandProps) => boolean) => (props: CommandProps) =>
    props.editor.isEditable ? run(props) : true

  const createFormula = (attributes: Formula = {}, asksHost = false) =>
    inEditable(props => {
      const id = randomId()
      const isInserted = insertBehindSelection({ type: name, attrs: { ...attributes, id } })(props)
      if (!isInserted || !props.dispatch) return isInserted
      if (editsInPage()) pendingMathEdit.add(id)
      else if (asksHost) askHost(name, String(attributes.text ?? ''), id)
      return true
    })

  const updateFormula = (attributes: Formula) =>
    inEditable(({ tr, dispatch }) => {
      const { selection } = tr
      const isSelected = selection instanceof NodeSelection && selection.node.type.name === name
      const formulas = formulasIn(tr.doc, name)
      const named = formulas.filter(({ node }) => attributes.id && node.attrs.id === attributes.id)
      // Copies may share an id: the selected one comes first.
      const found =
        named.find(({ position }) => isSelected && position === selection.from) ??
        named[0] ??
        (isSelected ? { node: selection.node, position: selection.from } : undefined)
      if (!found) return true
      const { id, text: now } = found.node.attrs
      const { text = now } = attributes
      tr.setNodeAttribute(found.position, 'text', mergeWords(askedFormulas.get(id) ?? now, String(text), now))
      if (dispatch) askedFormulas.delete(id)
      return true
    })

  const commands: Record<string, unknown> = {
    [create]: createFormula,
    [update]: updateFormula,
    [handle]: (action: unknown, attributes: Formula) => {
      if (action === 'create') return createFormula(attributes)
      return action === 'update' ? updateFormula(attributes) : () => true
    },
  }
  return commands as Partial<RawCommands>
}
