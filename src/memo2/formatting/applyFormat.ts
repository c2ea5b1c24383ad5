import type Quill from 'quill/core.js'
import type { Range } from 'quill/core.js'
import { MemoCommand } from '../commands.ts'

export interface FormatParams {
  textColor?: string
  textBgColor?: string
}

type Apply = (editor: Quill, range: Range, params: FormatParams) => void

const DEEPEST_INDENT = 6

const format = (editor: Quill, name: string, value: unknown) => editor.format(name, value, 'user')

/** Changes the line where the selection starts. */
const heading =
  (level?: number): Apply =>
  (editor, { index }) => {
    const value = editor.getFormat(index).header === level ? false : level
    editor.formatLine(index, 1, 'header', value ?? false, 'user')
  }

const toggle =
  (name: string): Apply =>
  (editor, range) =>
    format(editor, name, !editor.getFormat(range)[name])

const align =
  (value: string | false): Apply =>
  editor =>
    format(editor, 'align', value)

const list =
  (kind: string): Apply =>
  (editor, range) =>
    format(editor, 'list', editor.getFormat(range).list === kind ? false : kind)

/** What each formatting command does to the selection. */
const COMMANDS: Readonly<Record<number, Apply>> = {
  [MemoCommand.FORMAT_HEADING_H1]: heading(1),
  [MemoCommand.FORMAT_HEADING_H2]: heading(2),
  [MemoCommand.FORMAT_HEADING_H3]: heading(3),
  [MemoCommand.FORMAT_BODY]: heading(),
  [MemoCommand.FORMAT_BOLD]: toggle('bold'),
  [MemoCommand.FORMAT_ITALIC]: toggle('italic'),
  [MemoCommand.FORMAT_UNDERLINE]: toggle('underline'),
  [MemoCommand.FORMAT_STRIKETHROUGH]: toggle('strike'),
  [MemoCommand.FORMAT_ALIGN_LEFT]: align(false),
  [MemoCommand.FORMAT_ALIGN_CENTER]: align('center'),
  [MemoCommand.FORMAT_ALIGN_RIGHT]: align('right'),
  [MemoCommand.FORMAT_UNORDERED_LIST]: list('bullet'),
  [MemoCommand.FORMAT_ORDERED_LIST]: list('ordered'),
  [MemoCommand.FORMAT_TODO_LIST]: (editor, range) =>
    format(editor, 'list', editor.getFormat(range).list ? false : 'unchecked'),
  [MemoCommand.Text_COLOR]: (editor, _range, { textColor }) => format(editor, 'color', textColor || false),
}

/** These take the selection that the editor has when it gets the focus. */
const COMMANDS_WITH_FOCUS: typeof COMMANDS = {
  [MemoCommand.FORMAT_INDENT](editor, { index }) {
    const { indent = 0 } = editor.getFormat(index) as { indent?: number }
    if (indent < DEEPEST_INDENT) format(editor, 'indent', '+1')
  },
  [MemoCommand.FORMAT_OUTDENT]: editor => format(editor, 'indent', '-1'),
  [MemoCommand.Text_BG_COLOR]: (editor, _range, { textBgColor }) =>
    format(editor, 'background', textBgColor || false),
}

export function isFormatCommand(command: number): boolean {
  return command in COMMANDS || command in COMMANDS_WITH_FOCUS
}

/** Carries out one of the app's formatting commands as a change of the user. */
export function applyMemoFormat(editor: Quill, command: number, params: FormatParams): void {
  const range = editor.getSelection(command in COMMANDS_WITH_FOCUS)
  if (range) (COMMANDS[command] ?? COMMANDS_WITH_FOCUS[command])?.(editor, range, params)
}
