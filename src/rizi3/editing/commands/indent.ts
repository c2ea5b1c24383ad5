import { type CommandProps, type Editor, Extension } from '@tiptap/core'
import { GapCursor } from '@tiptap/pm/gapcursor'
import type { Node } from '@tiptap/pm/model'
import { NodeSelection, type Selection } from '@tiptap/pm/state'
import { asOneUndoStep } from '../yjs/asOneUndoStep.ts'
import { isListItem, listItemAround } from './listItemAround.ts'

declare module '@tiptap/core' {
  interface Commands<ReturnType> {
    indent: {
      /** Moves the selected lines in (1) or out (-1) by one level; in a list, the item. Keys leave lists to themselves. */
      setIndent: (delta: number, keepOutOfLists?: boolean) => ReturnType
    }
  }
}

interface IndentOptions {
  types: readonly string[]
  minLevel: number
  maxLevel: number
}

/** Lets lines of text be indented, with Tab and Shift-Tab or by the toolbar. */
export const Indent = Extension.create<IndentOptions>({
  name: 'indent',

  addOptions: () => ({ types: ['paragraph'], minLevel: 0, maxLevel: 8 }),

  addGlobalAttributes() {
    const { types, minLevel } = this.options
    const known = (level: number) => (level > minLevel ? level : null)
    return [
      {
        types: [...types],
        attributes: {
          indent: {
            default: null,
            validate: 'number|null',
            parseHTML: element => known(Number(element.getAttribute('data-indent'))),
            renderHTML: ({ indent }) => (known(indent) ? { 'data-indent': indent } : {}),
          },
        },
      },
    ]
  },

  addCommands() {
    return {
      setIndent:
        (delta, keepOutOfLists = false) =>
        props => {
          if (!props.editor.isEditable || Math.abs(delta) !== 1) return false
          const item = listItemAround(props.tr.selection.$from)
          if (!item) return indentLines(props, delta, this.options)
          if (keepOutOfLists) return false
          return delta > 0 ? props.commands.sinkListItem(item) : props.commands.liftListItem(item)
        },
    }
  },

  addKeyboardShortcuts() {
    const press = (delta: number) => () => {
      const { editor } = this
      // In a table, the key goes on to the next cell.
      if (editor.isActive('table')) return false
      const isDone = asOneUndoStep(editor, () => editor.chain().focus().setIndent(delta, true).run())
      return isDone || hasNoRoom(editor, delta)
    }
    return { Tab: press(1), 'Shift-Tab': press(-1) }
  },
})

function indentLines({ tr, dispatch }: CommandProps, delta: number, options: IndentOptions): boolean {
  const { selection, doc } = tr
  if (isBesideText(selection)) return false
  const { types, minLevel, maxLevel } = options
  let isChanged = false
  const indentLine = (node: Node, position: number) => {
    if (!types.includes(node.type.name)) return !isListItem(node.type.name)
    const before = node.attrs.indent ?? 0
    const level = Math.min(Math.max(before + delta, minLevel), maxLevel)
    if (level !== before) {
      isChanged = true
      if (dispatch) tr.setNodeAttribute(position, 'indent', level > minLevel ? level : null)
    }
    return false
  }
  for (const { $from, $to } of selection.ranges) doc.nodesBetween($from.pos, $to.pos, indentLine)
  return isChanged
}

/** The keys must not take the focus out of a memo only because a line can't go further. Code has a Tab of its own. */
function hasNoRoom(editor: Editor, delta: number): boolean {
  const { selection } = editor.state
  const item = listItemAround(selection.$from)
  if (item) return delta > 0 && !editor.can().sinkListItem(item)
  return !isBesideText(selection) && !selection.$from.parent.type.spec.code
}

/** Cards and gaps can't be indented: from them, the keys lead to a card's buttons. */
function isBesideText(selection: Selection): boolean {
  return selection instanceof NodeSelection || selection instanceof GapCursor
}
