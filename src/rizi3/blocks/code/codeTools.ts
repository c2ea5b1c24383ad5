import { type Editor, Extension, InputRule } from '@tiptap/core'
import { Plugin } from '@tiptap/pm/state'
import { Decoration, DecorationSet } from '@tiptap/pm/view'
import { insertBehindSelection } from '../../editing/commands/insertBehindSelection.ts'
import { copiedText } from '../../editing/content/leafText.ts'
import { repairDocument } from '../../editing/yjs/repairDocument.ts'
import { drawCode } from './codeView.ts'
import { indentLines, outdentLines, type TextEdit, toggleComments } from './editLines.ts'
import { highlightCode } from './highlightCode.ts'
import { commentPrefix, languageOf } from './languages.ts'

declare module '@tiptap/core' {
  interface Commands<ReturnType> {
    codeTools: {
      createCodeBlock(): ReturnType
    }
  }
}

const FENCE = /^(?:```|~~~)([a-z]+)?\s$/

/** What Tiptap's code block lacks: colours, a header, keys for whole lines, and a way out at the edges of a memo. */
export const CodeTools = Extension.create<{ isWritten: boolean }>({
  name: 'codeTools',
  // Ahead of the code block's own keys and rules.
  priority: 300,

  addOptions: () => ({ isWritten: true }),

  addGlobalAttributes: () => [
    {
      types: ['codeBlock'],
      attributes: {
        collapsed: {
          default: false,
          parseHTML: element => element.getAttribute('data-collapsed') === 'true',
          renderHTML: ({ collapsed }) => (collapsed ? { 'data-collapsed': 'true' } : {}),
        },
      },
    },
  ],

  addCommands: () => ({
    createCodeBlock: () => insertBehindSelection({ type: 'codeBlock', attrs: { language: 'javascript' } }),
  }),

  addInputRules: () => [new InputRule({ find: FENCE, handler: turnIntoCode })],

  addKeyboardShortcuts: () => ({
    Tab: ({ editor }) => editSelectedLines(editor, indentLines),
    'Shift-Tab': ({ editor }) => editSelectedLines(editor, outdentLines),
    'Mod-/': ({ editor }) => {
      const prefix = commentPrefix(editor.state.selection.$from.parent.attrs.language)
      return editSelectedLines(editor, (text, from, to) => toggleComments(text, from, to, prefix))
    },
  }),

  addProseMirrorPlugins() {
    const { editor } = this
    const view = new Plugin({
      props: {
        nodeViews: { codeBlock: (node, view, getPos) => drawCode(editor, node, view, getPos) },
        // Nobody writes in hidden code: browsers lose the letters, and Backspace takes the whole block.
        decorations({ doc, selection: { $head } }) {
          if (!$head.parent.attrs.collapsed) return null
          const shown = Decoration.node($head.before(), $head.after(), { class: 'has-caret' })
          return DecorationSet.create(doc, [shown])
        },
      },
    })
    return [view, highlightCode(), ...(this.options.isWritten ? [guardParagraph(), breakJoinedLines()] : [])]
  },
})

/** Turns the line behind a fence into code. Formulas, names and dates in it stay as their text, which Tiptap would leave out. */
const turnIntoCode: InputRule['handler'] = ({ state: { doc, schema, tr: transaction }, range, match }) => {
  const $line = doc.resolve(range.to)
  const { parent, parentOffset } = $line
  const { codeBlock } = schema.nodes
  if (!$line.node(-1).canReplaceWith($line.index(-1), $line.indexAfter(-1), codeBlock)) return null
  const text = copiedText(parent.cut(parentOffset).content)
  if (text) transaction.replaceWith(range.to, $line.end(), schema.text(text))
  const attributes = { id: parent.attrs.id, language: languageOf(match[1]) }
  // Not as a new block: the caret would leave it when Backspace takes this back.
  transaction.delete(range.from, range.to).setBlockType(range.from, range.from, codeBlock, attributes)
}

/** Changes the lines of a code block that are selected. Elsewhere the key is somebody else's. */
function editSelectedLines(
  { state, view, isEditable }: Editor,
  edit: (text: string, from: number, to: number) => TextEdit[],
): boolean {
  const { $from, to } = state.selection
  if ($from.parent.type.name !== 'codeBlock' || !isEditable) return false
  const start = $from.start()
  const text = $from.parent.textContent
  const edits = edit(text, $from.parentOffset, to - start)
  const transaction = state.tr
  for (const { at, remove = 0, insert = '' } of edits.reverse())
    transaction.insertText(insert, start + at, start + at + remove)
  if (transaction.docChanged) view.dispatch(transaction.scrollIntoView())
  return true
}

/** Keeps a line above and below code at the edges of a memo: the caret could not leave it otherwise. */
function guardParagraph() {
  return repairDocument('codeBlockGuardParagraph', ({ doc, schema, tr: transaction }) => {
    const isCode = (node: typeof doc.firstChild) => node?.type.name === 'codeBlock'
    if (isCode(doc.lastChild)) transaction.insert(doc.content.size, schema.nodes.paragraph.create())
    if (isCode(doc.firstChild)) transaction.insert(0, schema.nodes.paragraph.create())
    return transaction
  })
}

/** Line feeds of code that a deletion has joined to other text become line breaks, as ProseMirror has it where it joins whole blocks. */
function breakJoinedLines() {
  return repairDocument('breakJoinedLines', ({ doc, schema, tr: transaction }, change) => {
    for (const { oldRange, newRange } of change?.ranges ?? []) {
      const { parent, pos, parentOffset } = doc.resolve(newRange.to)
      const wasCode = change!.before.resolve(oldRange.to).parent.type.spec.code
      if (!wasCode || !parent.isTextblock || parent.type.spec.code) continue
      parent.forEach((node, offset) => {
        for (const { index } of node.text?.matchAll(/\n/g) ?? []) {
          const place = pos - parentOffset + offset + index
          transaction.replaceWith(place, place + 1, schema.nodes.hardBreak.create())
        }
      })
    }
    return transaction
  })
}
