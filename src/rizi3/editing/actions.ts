import type { ChainedCommands, CommandProps, Editor } from '@tiptap/core'
import { GapCursor } from '@tiptap/pm/gapcursor'
import { NodeSelection, Selection, TextSelection } from '@tiptap/pm/state'
import type { IconName } from '../ui/icons.tsx'
import { inEachCell, inEachRunOfLines } from './commands/inEachPart.ts'
import { liftOutOfLists } from './commands/liftOutOfLists.ts'
import { type ListType, toggleList } from './commands/toggleList.ts'
import { toggleQuote } from './commands/toggleQuote.ts'
import { toggleSelectionCodeBlock } from './commands/toggleSelectionCodeBlock.ts'
import { turnIntoText } from './commands/turnIntoText.ts'
import { asOneStep } from './yjs/asOneStep.ts'

/** Something that a person can do to a memo. Toolbars, menus, shortcuts and the host's buttons all read this record. */
export interface MemoAction {
  /** Its name for people, by the key of its text. */
  text: string
  icon: IconName
  /** What forbids it here although the document could take it. */
  isAllowed?(editor: Editor): boolean
  /** Adds what it does to a chain of commands. Colours take a value, and none to remove them. */
  run(chain: ChainedCommands, value?: string): ChainedCommands
}

const heading = (level: 1 | 2 | 3 | 4, text: string): MemoAction => ({
  text,
  icon: `heading-${level}`,
  run: chain => chain.command(liftOutOfLists).toggleHeading({ level }),
})

const mark = (name: string, text: string, icon: IconName): MemoAction => ({
  text,
  icon,
  run: chain => chain.toggleMark(name),
})

const alignment = (side: 'left' | 'center' | 'right'): MemoAction => ({
  text: `editor.align.${side}.label`,
  icon: `align-${side}`,
  run: chain => chain.setTextAlign(side),
})

const list = (type: ListType, text: string, icon: IconName): MemoAction => ({
  text,
  icon,
  run: chain => chain.command(inEachRunOfLines(type, toggleList(type))),
})

/** A new block comes behind what is selected, not in its place. */
function leaveSelection({ tr }: CommandProps): boolean {
  const { $to } = tr.selection
  tr.setSelection($to.parent.inlineContent ? new TextSelection($to) : new GapCursor($to))
  return true
}

/** Writing goes on in the block below, and never in its place. */
function writeOnBelow({ tr }: CommandProps): boolean {
  const { selection } = tr
  if (selection instanceof NodeSelection)
    tr.setSelection(selection.node.isAtom ? new GapCursor(selection.$from) : Selection.near(selection.$from))
  return true
}

const mayHoldTable = (editor: Editor) => 'table' in editor.schema.nodes && !editor.isActive('table')

/** All that a person can do to the text and blocks of a memo. A new block joins with one line. */
export const MEMO_ACTIONS = {
  text: {
    text: 'group.view.show.text',
    icon: 'text',
    run: chain => chain.command(liftOutOfLists).command(turnIntoText),
  },
  heading1: heading(1, 'common.title.label'),
  heading2: heading(2, 'experiment.note.heading.label'),
  heading3: heading(3, 'experiment.note.subheading.label'),
  heading4: heading(4, 'memo.editor.heading4.label'),
  taskList: list('taskList', 'editor.task.list.label', 'task-list'),
  bulletList: list('bulletList', 'editor.bullet.list.label', 'bullet-list'),
  orderedList: list('orderedList', 'editor.numbered.list.label', 'numbered-list'),
  blockquote: {
    text: 'editor.quotation.label',
    icon: 'quote',
    run: chain => chain.command(inEachCell('blockquote', toggleQuote)),
  },
  codeBlock: {
    text: 'editor.code.block.label',
    icon: 'code',
    run: chain => chain.command(inEachRunOfLines('codeBlock', toggleSelectionCodeBlock)),
  },
  divider: {
    text: 'editor.divider.label',
    icon: 'divider',
    run: chain => chain.command(leaveSelection).setHorizontalRule().command(writeOnBelow),
  },
  table: {
    text: 'editor.table.label',
    icon: 'table',
    isAllowed: mayHoldTable,
    run: chain => chain.command(leaveSelection).insertTable({ rows: 3, cols: 3, withHeaderRow: true }),
  },
  alignLeft: alignment('left'),
  alignCenter: alignment('center'),
  alignRight: alignment('right'),
  indent: { text: 'memo.editor.indent.label', icon: 'indent', run: chain => chain.setIndent(1) },
  outdent: { text: 'memo.editor.outdent.label', icon: 'outdent', run: chain => chain.setIndent(-1) },
  bold: mark('bold', 'chat.theme.bold', 'bold'),
  italic: mark('italic', 'editor.italic.label', 'italic'),
  underline: mark('underline', 'editor.underline.label', 'underline'),
  strike: mark('strike', 'editor.strikethrough.label', 'strikethrough'),
  textColor: {
    text: 'memo.editor.text.color.title',
    icon: 'text-color',
    run: (chain, color) => (color ? chain.setColor(color) : chain.unsetColor()),
  },
  highlight: {
    text: 'editor.highlight.color.title',
    icon: 'highlight',
    run: (chain, color) => (color ? chain.setHighlight({ color }) : chain.unsetHighlight()),
  },
  undo: { text: 'memo.editor.undo.label', icon: 'undo', run: chain => chain.undo() },
  redo: { text: 'memo.editor.redo.label', icon: 'redo', run: chain => chain.redo() },
} satisfies Record<string, MemoAction>

export type ActionName = keyof typeof MEMO_ACTIONS

export function canRunAction(editor: Editor, name: ActionName, value?: string): boolean {
  const { isAllowed, run }: MemoAction = MEMO_ACTIONS[name]
  if (editor.isDestroyed || !editor.isEditable || isAllowed?.(editor) === false) return false
  return run(editor.can().chain(), value).run() || tryOut(editor, chain => run(chain, value))
}

/**
 * Does it to a change that is thrown away. The framework's own test doesn't see that a heading can come into a list, and
 * a list item become a heading, once they are plain lines.
 */
function tryOut(editor: Editor, run: (chain: ChainedCommands) => ChainedCommands): boolean {
  return editor.commands.command(({ tr, chain }) => {
    tr.setMeta('preventDispatch', true)
    return run(chain()).run()
  })
}

/** Does it at the selection and goes on writing there. Answers false and changes nothing where it can't be done. */
export function runAction(editor: Editor, name: ActionName, value?: string): boolean {
  if (!canRunAction(editor, name, value)) return false
  return asOneStep(editor, () => MEMO_ACTIONS[name].run(editor.chain().focus(), value).run())
}
