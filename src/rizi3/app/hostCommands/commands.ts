import type { Editor, TiptapEditorHTMLElement } from '@tiptap/core'
import { type ActionName, canRunAction, memoAction, runAction } from '../../editing/actions.ts'
import { whenFormatIsReady } from '../../editing/content/contentAs.ts'
import { type HostCommand, registeredFeatures } from '../../editing/features.ts'
import { clearEditorSelection } from '../../editing/focus/clearEditorSelection.ts'
import { blurEditor, focusEditor } from '../../editing/focus/editorFocus.ts'
import { asOneUndoStep } from '../../editing/yjs/asOneUndoStep.ts'
import { hostBus } from '../../shell/bus/hostBus.ts'
import type { ToolbarCommand } from '../../shell/bus/hostEvents.ts'
import { getLiveEditor } from '../../shell/editorStore.ts'
import {
  type ColorMark,
  type LineMark,
  setLineMarkColor,
  toggleLineMark,
} from '../../tables/operations/lineMarks.ts'
import type { LineOrientation } from '../../tables/operations/resolveTable.ts'
import { selectWholeLine } from '../../tables/operations/selectCells.ts'
import { selectedLines, selectLines } from '../../tables/selection/lineSelection.ts'
import { buildContentCopyPayload, type ContentCopyPayload } from '../../tools/contentCopyPayload.ts'
import { scrollToHeading, scrollToPosition } from './scrolling.ts'
import { partWithHistory, undoInFocus } from './undoInFocus.ts'

const button =
  (action: ActionName): HostCommand =>
  editor =>
    void runAction(editor, action)

/** A button with several choices: the host names one of them in the field. */
const choice =
  (field: string, actions: Record<string, ActionName>): HostCommand =>
  (editor, payload) => {
    const name = String(payload[field])
    if (Object.hasOwn(actions, name)) changeBlocks(editor, actions[name])
  }

type LineChange = (tablePos: number, orientation: LineOrientation, indices: readonly number[]) => boolean

/** The editor in which somebody writes: that of a comment or of the notes of a meeting, or the memo's. Captions and cells have none. */
function writtenEditor(memo: Editor): Editor | undefined {
  const part: TiptapEditorHTMLElement | null = partWithHistory(memo)
  return part ? part.editor : memo
}

/** Selected rows and columns of a table come before the text selection, which isn't seen then. */
function changeLinesOr(editor: Editor, change: LineChange, action: ActionName, value?: string) {
  const lines = selectedLines(editor.state)
  if (lines) return void asOneUndoStep(editor, () => change(lines.tablePos, lines.orientation, lines.indices))
  const written = writtenEditor(editor)
  if (written) runAction(written, action, value)
}

/** Changes the blocks of all selected cells. */
function changeBlocks(editor: Editor, action: ActionName, value?: string) {
  const change: LineChange = (tablePos, orientation, indices) => {
    for (const index of indices) {
      // Lines side by side are changed together: where only some are a list, the others become one, too.
      if (indices.includes(index - 1)) continue
      let last = index
      while (indices.includes(last + 1)) last++
      selectWholeLine(editor, orientation, index, tablePos, last)
      if (canRunAction(editor, action, value)) memoAction(action).run?.(editor.chain().focus(), value).run()
    }
    selectLines(editor, { tablePos, orientation, indices })
    return true
  }
  changeLinesOr(editor, change, action, value)
}

const mark =
  (name: LineMark): HostCommand =>
  editor =>
    changeLinesOr(editor, (...lines) => toggleLineMark(editor, ...lines, name), name)

/** A colour, or none to take it away. */
const color =
  (action: ActionName, name: ColorMark): HostCommand =>
  (editor, payload) => {
    const value = payload.color ? String(payload.color) : null
    if (value && !CSS.supports('color', value)) return
    const change: LineChange = (...lines) => setLineMarkColor(editor, ...lines, name, value)
    changeLinesOr(editor, change, action, value ?? undefined)
  }

/** What the host's buttons do to text and basic blocks. Features add their own commands. */
export const COMMANDS: Record<string, HostCommand> = {
  'editor.block.heading': choice('level', {
    0: 'text',
    1: 'heading1',
    2: 'heading2',
    3: 'heading3',
    4: 'heading4',
  }),
  'editor.block.quote': editor => changeBlocks(editor, 'blockquote'),
  'editor.block.code': editor => changeBlocks(editor, 'codeBlock', 'block'),
  'editor.block.horizontalRule': button('divider'),
  // The host knows the lists by the words of its selection reports, which differ between the hosts.
  'editor.list.toggle': choice('type', {
    taskList: 'taskList',
    bulletList: 'bulletList',
    bullet: 'bulletList',
    orderedList: 'orderedList',
    ordered: 'orderedList',
  }),
  'editor.align.set': choice('align', { left: 'alignLeft', center: 'alignCenter', right: 'alignRight' }),
  'editor.indent.adjust': choice('delta', { 1: 'indent', '-1': 'outdent' }),
  'editor.text.bold': mark('bold'),
  'editor.text.italic': mark('italic'),
  'editor.text.underline': mark('underline'),
  'editor.text.strike': mark('strike'),
  'editor.text.color': color('textColor', 'textStyle'),
  'editor.text.highlight': color('highlight', 'highlight'),
  'editor.history.undo': editor => undoInFocus(editor, 'undo'),
  'editor.history.redo': editor => undoInFocus(editor, 'redo'),
  'editor.content.focus': (editor, { position }) =>
    focusEditor(editor, position === 'all' || position === 'start' ? position : 'end'),
  'editor.content.blur': blurEditor,
  'editor.range.clear': clearEditorSelection,
  'editor.search.input.search': (editor, { keyword }) => editor.commands.setSearchTerm(String(keyword ?? '')),
  'editor.search.input.next': editor => editor.commands.searchNext(),
  'editor.search.input.prev': editor => editor.commands.searchPrevious(),
  'editor.search.input.exit': editor => editor.commands.exitSearch(),
  'editor.scroll.toPosition': scrollToPosition,
  'editor.scroll.toHeading': (editor, { id }) => {
    if (typeof id === 'string') scrollToHeading(editor, id)
  },
}

/** The node types that the host inserts where somebody writes. Comments have no dates. */
const WRITTEN_TYPES: Readonly<Record<string, string>> = {
  'editor.block.horizontalRule': 'horizontalRule',
  'editor.insert.date': 'date',
  'editor.insert.mention': 'mention',
  'editor.insert.table': 'table',
}

declare module '../../shell/bus/hostEvents.ts' {
  interface ToHost {
    'editor.content.copy': ContentCopyPayload
  }
}

function hostCommand(id: string): HostCommand | undefined {
  if (Object.hasOwn(COMMANDS, id)) return COMMANDS[id]
  return registeredFeatures().find(({ hostCommands }) => hostCommands && Object.hasOwn(hostCommands, id))
    ?.hostCommands?.[id]
}

/** Does what the host says to the open memo, if there is one. Answers whether it is a command for the memo at all. */
export function handleHostEditorCommand(editor: Editor | undefined, { commandId, payload }: ToolbarCommand) {
  const isCopy = commandId === 'editor.content.copy'
  const command = hostCommand(commandId)
  if (!isCopy && !command) return false
  console.log('[OnToolbarBlockCommand] 收到命令', commandId, payload)
  // For this one the host waits, with or without a memo.
  if (isCopy)
    whenFormatIsReady('markdown', () => {
      const copy = buildContentCopyPayload(editor, payload.selectionOnly === true)
      // A database without a table on the server can't be copied, and the host keeps what its clipboard holds.
      if (!copy.errorCode?.startsWith('E_GRID_COPY_')) hostBus.emit(commandId, copy)
    })
  else if (editor) {
    const type = WRITTEN_TYPES[commandId]
    const written = (type && writtenEditor(editor)) || editor
    if (!type || type in written.schema.nodes) command?.(written, payload)
  }
  return true
}

/** Lets the host's toolbar and menus act on the open memo until the returned function is called. */
export function OnToolbarBlockCommand(): () => void {
  const act = (command: ToolbarCommand) => void handleHostEditorCommand(getLiveEditor()?.editor, command)
  const ends = [hostBus.on('toolbar.command.block', act), hostBus.on('toolbar.command.atomic', act)]
  return () => {
    for (const end of ends) end()
  }
}
