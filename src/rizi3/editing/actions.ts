/*
 * Describes the basic editing actions as data and runs them, and those of registered features, by
 * name. An action's `run` appends commands to a chain it is given, so the same description serves
 * for testing and for doing. `canRunAction` tries the chain without dispatching anything;
 * `runAction` asks it first, then runs a fresh chain as one undo step and finally calls the
 * action's `request`, if it has one.
 */
import type { ChainedCommands, Command, Content, Editor } from '@tiptap/core'
import { GapCursor } from '@tiptap/pm/gapcursor'
import {
  Baseline,
  Bold,
  Heading1,
  Heading2,
  Heading3,
  Heading4,
  Highlighter,
  IndentDecrease,
  IndentIncrease,
  Italic,
  List,
  ListOrdered,
  ListTodo,
  type LucideIcon,
  Minus,
  Redo2,
  SquareCode,
  Strikethrough,
  TextAlignCenter,
  TextAlignEnd,
  TextAlignStart,
  TextQuote,
  Type,
  Underline,
  Undo2,
} from 'lucide-react'
import type { TextKey } from '../shell/i18n.ts'
import { inEachRun, inEachRunOfLines } from './commands/inEachPart.ts'
import { insertBehindSelection } from './commands/insertBehindSelection.ts'
import { liftOutOfLists } from './commands/liftOutOfLists.ts'
import { toggleCodeBlock } from './commands/toggleCodeBlock.ts'
import { type ListType, toggleList } from './commands/toggleList.ts'
import { toggleQuote } from './commands/toggleQuote.ts'
import { turnIntoText } from './commands/turnIntoText.ts'
import { type FeatureActions, type MemoAction, registeredFeatures } from './features.ts'
import { asOneUndoStep } from './yjs/asOneUndoStep.ts'

/**
 * Ordered by level, since `heading` looks an icon up at level - 1: level 3 takes index 2, which is
 * Heading3, and gets the hint "###".
 */
const HEADING_ICONS = [Heading1, Heading2, Heading3, Heading4]

const heading = (level: 1 | 2 | 3 | 4, text: TextKey, keywords: string): MemoAction => ({
  text,
  icon: HEADING_ICONS[level - 1],
  // The order matters: toggleHeading works on the document that liftOutOfLists leaves behind. Such
  // a chain can fail under can() and still work, which is why `canRunAction` has a second test.
  run: chain => chain.command(liftOutOfLists).toggleHeading({ level }),
  slash: { hint: '#'.repeat(level), keywords },
})

const mark = (name: string, text: TextKey, icon: LucideIcon): MemoAction => ({
  text,
  icon,
  // With only a caret, toggleMark changes the stored marks, so it takes effect on the text typed
  // next.
  run: chain => chain.toggleMark(name),
})

/** Comments have no alignment, indentation or colours. */
const hasLooks = ({ schema }: Editor) => 'textStyle' in schema.marks

/**
 * The side goes into both the label key and the command: "left" gives `editor.align.left.label`
 * and setTextAlign('left').
 */
const alignment = (side: 'left' | 'center' | 'right', icon: LucideIcon): MemoAction => ({
  text: `editor.align.${side}.label`,
  icon,
  isAllowed: hasLooks,
  run: chain => chain.setTextAlign(side),
})

const list = (
  type: ListType,
  text: TextKey,
  icon: LucideIcon,
  slash: NonNullable<MemoAction['slash']>,
): MemoAction => ({
  text,
  icon,
  run: chain => chain.command(inEachRunOfLines(type, toggleList(type))),
  slash,
})

/** Turns the selected lines into a block and back. Between two blocks there are none: a new block comes there. */
const convertOrInsert =
  (block: Content, convert: Command): Command =>
  props =>
    props.tr.selection instanceof GapCursor ? insertBehindSelection(block)(props) : convert(props)

/** What a user can do to the text and the basic blocks of a memo. Features add their own actions. */
export const MEMO_ACTIONS = {
  text: {
    text: 'group.view.show.text',
    icon: Type,
    run: chain => chain.command(liftOutOfLists).command(turnIntoText),
    slash: { keywords: 'text paragraph 文本 段落' },
  },
  heading1: heading(1, 'common.title.label', 'h1 heading title 标题 一级'),
  heading2: heading(2, 'experiment.note.heading.label', 'h2 heading 标题 二级'),
  heading3: heading(3, 'experiment.note.subheading.label', 'h3 heading subheading 标题 三级'),
  heading4: heading(4, 'memo.editor.heading4.label', 'h4 heading 标题 四级'),
  taskList: list('taskList', 'editor.task.list.label', ListTodo, {
    hint: '[]',
    keywords: 'task todo checkbox 任务 待办 列表',
  }),
  bulletList: list('bulletList', 'editor.bullet.list.label', List, {
    hint: '-',
    keywords: 'bullet unordered list 无序 项目 列表',
  }),
  orderedList: list('orderedList', 'editor.numbered.list.label', ListOrdered, {
    hint: '1.',
    keywords: 'ordered numbered list 有序 编号 列表',
  }),
  blockquote: {
    text: 'editor.quotation.label',
    icon: TextQuote,
    // A new quote comes with an empty paragraph because a blockquote in Tiptap's schema must hold
    // at least one block; a code block may be empty, so its template below has no content. The
    // last argument is false for `columns` and true for other blocks.
    run: chain =>
      chain.command(
        convertOrInsert(
          { type: 'blockquote', content: [{ type: 'paragraph' }] },
          inEachRun('blockquote', toggleQuote, block => block.type.name !== 'columns'),
        ),
      ),
    slash: { keywords: 'blockquote quote 引用 引号' },
  },
  codeBlock: {
    text: 'editor.code.block.label',
    icon: SquareCode,
    /** The lines alone, or with "block" the whole list or quote that holds them. */
    run: (chain, extent) =>
      chain.command(
        convertOrInsert(
          { type: 'codeBlock' },
          inEachRunOfLines('codeBlock', toggleCodeBlock(extent === 'block')),
        ),
      ),
    slash: { keywords: 'code codeblock 代码 代码块' },
  },
  divider: {
    text: 'editor.divider.label',
    icon: Minus,
    // A rule holds no text, so there is nothing to convert lines into: it is inserted in every
    // case, without `convertOrInsert`.
    run: chain => chain.command(insertBehindSelection({ type: 'horizontalRule' })),
    slash: { keywords: 'divider horizontal rule 分割 分隔线' },
  },
  alignLeft: alignment('left', TextAlignStart),
  alignCenter: alignment('center', TextAlignCenter),
  alignRight: alignment('right', TextAlignEnd),
  indent: {
    text: 'memo.editor.indent.label',
    icon: IndentIncrease,
    isAllowed: hasLooks,
    run: chain => chain.setIndent(1),
  },
  outdent: {
    text: 'memo.editor.outdent.label',
    icon: IndentDecrease,
    isAllowed: hasLooks,
    run: chain => chain.setIndent(-1),
  },
  bold: mark('bold', 'chat.theme.bold', Bold),
  italic: mark('italic', 'editor.italic.label', Italic),
  underline: mark('underline', 'editor.underline.label', Underline),
  strike: mark('strike', 'editor.strikethrough.label', Strikethrough),
  textColor: {
    text: 'memo.editor.text.color.title',
    icon: Baseline,
    isAllowed: hasLooks,
    // No colour, or an empty string, removes the one that is there. A `canRunAction` call without
    // a value therefore tests the removal, not the setting of a colour.
    run: (chain, color) => (color ? chain.setColor(color) : chain.unsetColor()),
  },
  highlight: {
    text: 'editor.highlight.color.title',
    icon: Highlighter,
    isAllowed: hasLooks,
    run: (chain, color) => (color ? chain.setHighlight({ color }) : chain.unsetHighlight()),
  },
  undo: { text: 'memo.editor.undo.label', icon: Undo2, run: chain => chain.undo() },
  redo: { text: 'memo.editor.redo.label', icon: Redo2, run: chain => chain.redo() },
} satisfies Record<string, MemoAction>

/**
 * The names stay literal because MEMO_ACTIONS is checked with `satisfies` and not annotated as a
 * Record, which would widen them to string.
 */
export type ActionName = keyof typeof MEMO_ACTIONS | keyof FeatureActions

/**
 * The type of the extra value that `run` gets. For a feature's action it is inferred from its
 * MemoAction; basic actions take a string, such as a colour for `highlight` or "block" for
 * `codeBlock`.
 */
type ValueOf<Name extends ActionName> = Name extends keyof FeatureActions
  ? FeatureActions[Name] extends MemoAction<infer Value>
    ? Value
    : never
  : string

/** An action of the basic editor or of a feature. */
export function memoAction(name: ActionName): MemoAction {
  const action = findAction(name)
  // The type of the name proves only that the action is declared. Its feature may still not be
  // registered, and then this throws; callers that can't be sure use `findAction`.
  if (!action) throw new Error(`No feature has the action ${name}`)
  return action
}

/** The same by a name that no registered feature may know. */
export function findAction(name: string): MemoAction | undefined {
  // Basic actions win over a feature's action of the same name, and among features the first
  // registered wins. Object.hasOwn keeps inherited names such as "toString" from being taken for
  // actions.
  if (Object.hasOwn(MEMO_ACTIONS, name)) return MEMO_ACTIONS[name as keyof typeof MEMO_ACTIONS]
  const feature = registeredFeatures().find(({ actions }) => actions && Object.hasOwn(actions, name))
  return feature?.actions?.[name as keyof FeatureActions] as MemoAction | undefined
}

/** The names of all actions that there are. */
export function actionNames(): string[] {
  // Basic names come first, then those of the features in the order of registration. A name that
  // occurs twice is listed twice.
  return [MEMO_ACTIONS, ...registeredFeatures().map(({ actions = {} }) => actions)].flatMap(Object.keys)
}

/**
 * Whether the action would succeed at the present selection. Pass the value that `runAction` will
 * get, since the chain may depend on it.
 */
export function canRunAction<Name extends ActionName>(
  editor: Editor,
  name: Name,
  value?: ValueOf<Name>,
): boolean {
  const { isAllowed, run, forReaders } = memoAction(name) as MemoAction<ValueOf<Name>>
  // The test for a destroyed editor comes first, so that `isAllowed` is not called on one. Only an
  // explicit false from `isAllowed` forbids: an action without that function gives undefined and
  // goes on. A read-only editor passes just for actions with `forReaders`.
  if (editor.isDestroyed || !(editor.isEditable || forReaders) || isAllowed?.(editor) === false) return false
  // An action without `run` has nothing to try and is possible here. Otherwise can() is asked
  // first, and the dry run follows only if it says no.
  return !run || run(editor.can().chain(), value).run() || dryRun(editor, chain => run(chain, value))
}

/**
 * Runs the chain on a transaction that is never dispatched. Tiptap's can() applies no steps, so it rejects chains whose
 * later commands depend on earlier ones.
 */
function dryRun(editor: Editor, run: (chain: ChainedCommands) => ChainedCommands): boolean {
  // The chain from these props writes to the same transaction as the surrounding command. The meta
  // has to be on it before the command returns, because Tiptap then looks at it to decide whether
  // to dispatch.
  return editor.commands.command(({ tr, chain }) => {
    tr.setMeta('preventDispatch', true)
    return run(chain()).run()
  })
}

/** Does it at the selection and goes on writing there. Answers false and changes nothing where it can't be done. */
export function runAction<Name extends ActionName>(
  editor: Editor,
  name: Name,
  value?: ValueOf<Name>,
): boolean {
  if (!canRunAction(editor, name, value)) return false
  const { run, request } = memoAction(name) as MemoAction<ValueOf<Name>>
  // What undo and redo change may be far from the caret: `showUndoneChange` leads there.
  const scrollIntoView = name !== 'undo' && name !== 'redo'
  // A function, so that the chain and its transaction are created inside `asOneUndoStep`, from the
  // state at that moment. Focusing with null keeps the current selection.
  const start = () => editor.chain().focus(null, { scrollIntoView })
  // If the chain fails after all, `request` is not called. An action that has only a `request`
  // skips this line and answers true.
  if (run && !asOneUndoStep(editor, () => run(start(), value).run())) return false
  request?.(editor)
  return true
}
