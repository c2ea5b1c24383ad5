import type Quill from 'quill/core.js'
import type { Range } from 'quill/core.js'
import { MemoCommand } from '../commands.ts'
import { SEARCH_MARK } from '../conversion/embeds.ts'
import { reply, sendMemoCommand } from '../senders.ts'
import type { FormatParams } from './applyFormat.ts'

type Formats = Record<string, unknown>

const each = (value: unknown) => (value ? [value].flat() : []) as (string | number)[]

/** The formats as the app's toolbar names them. */
function formatStyleOf(formats: Formats, isAnswer = false): string[] {
  const { header, list, align, indent } = formats
  const apart = ['header', 'list', 'align', SEARCH_MARK, ...(isAnswer ? ['indent'] : [])]
  return [
    ...Object.keys(formats).filter(name => !apart.includes(name)),
    ...each(header).map(level => `h${level}`),
    ...each(list).map(String),
    ...each(align || 'left').map(side => `justify${String(side)[0].toUpperCase()}${String(side).slice(1)}`),
    ...(isAnswer && indent ? ['indent'] : []),
  ]
}

/** Answers a formatting command with the formats at the caret. */
export function replyCursorAttributes(editor: Quill, id: string, params: FormatParams = {}): void {
  const range = editor.getSelection()
  if (!range) return
  const { textColor, textBgColor } = params
  reply(id, MemoCommand.CURSOR_ATTRIBUTES, {
    formatStyle: formatStyleOf(editor.getFormat(range), true),
    colorStyle: { ...(textColor && { textColor }), ...(textBgColor && { textBgColor }) },
  })
}

const REPORT_DELAY = 50

/** Tells the app the formats at the caret, once the page has settled. */
export function sendCursorAttributes(editor: Quill): void {
  setTimeout(() => {
    const range = editor.getSelection()
    if (!range) return
    const { color = '', background = '' } = getMemoColorBeforeCaret(editor, range) ?? {}
    sendMemoCommand({
      cmdId: MemoCommand.CURSOR_ATTRIBUTES,
      params: {
        formatStyle: formatStyleOf(editor.getFormat(range)),
        range: { index: range.index, length: range.length },
        colorStyle: { textColor: color, textBgColor: background },
      },
    })
  }, REPORT_DELAY)
}

function getMemoColorBeforeCaret(editor: Quill, { index }: Range): Formats | undefined {
  return index > 0 ? editor.getFormat(index - 1, 1) : undefined
}
