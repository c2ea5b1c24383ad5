import { Range } from 'quill/core.js'
import type { NativeMessage } from '../bridge/messages.ts'
import { withoutNulls } from '../common/withoutNulls.ts'
import { MemoCommand } from './commands.ts'
import { afterWord } from './editor/afterWord.ts'
import { addDivider } from './editor/divider.ts'
import { setPlaceholder } from './editor/placeholder.ts'
import { getContentText } from './exportHtml.ts'
import { applyMemoFormat, isFormatCommand } from './formatting/applyFormat.ts'
import { getMemoCaretTop } from './formatting/caretTop.ts'
import { replyCursorAttributes } from './formatting/cursorAttributes.ts'
import { clearMemoSearch, highlightMemoSearch } from './formatting/search.ts'
import { nativeSelectAll } from './formatting/selectAll.ts'
import { insertMemoMediaFiles } from './media/insertFiles.ts'
import type { MemoNativeFile } from './media/nativeFiles.ts'
import type { MemoPage } from './memoPage.ts'
import { reply, sendMemoCommand } from './senders.ts'
import { type MemoFormData, setMemoFormData } from './setMemoFormData.ts'
import { readStored, store } from './storage.ts'
import type { SaveRequest, ServerMessage } from './sync/messages.ts'
import { changeTable, insertTable } from './table/tableTools.ts'
import { resetMemoAudioButtons } from './taps/audio.ts'

/** The parameters of all commands. Each command has a few of them. */
interface Params {
  model?: string
  placeholder?: string
  minHeight?: number
  data?: unknown
  keyword?: string
  type?: unknown
  textColor?: string
  textBgColor?: string
  files?: MemoNativeFile[]
  index?: number
}

type Command = (page: MemoPage, params: Params, id: string) => void

const COMMANDS: Readonly<Record<number, Command>> = {
  [MemoCommand.EDITOR_CONFIG]: (page, { model }) => page.setEditable(model === 'edit'),
  [MemoCommand.EDITOR_PLACEHOLDER]: ({ editor }, { placeholder }) => setPlaceholder(editor, placeholder),
  [MemoCommand.SET_FOCUS]({ editor }) {
    editor.focus({ preventScroll: true })
    editor.selection.setRange(new Range(editor.getLength() - 1), 'api')
  },
  [MemoCommand.SET_BLUR]: ({ editor }) => editor.blur(),
  [MemoCommand.EDITOR_MIN_HEIGHT]({ editor }, { minHeight }) {
    if (!minHeight) return
    for (const element of [editor.root, document.body]) element.style.minHeight = `${minHeight}px`
  },
  [MemoCommand.SET_EDITOR_CONTENT](page, { data }, id) {
    setMemoFormData(page, withoutNulls(data ?? {}) as MemoFormData)
    replyCursorAttributes(page.editor, id)
    resetMemoAudioButtons(page.editor.root)
  },
  [MemoCommand.EDITOR_CONTENT_SUMMARY]: page => page.cacheMemoState(),
  [MemoCommand.EDITOR_CONTENT_HEIGHT]({ shownRoot }, _params, id) {
    reply(id, MemoCommand.EDITOR_CONTENT_HEIGHT, { height: shownRoot.scrollHeight })
  },
  [MemoCommand.CONTENT_SEARCH_HIGHLIGHT](page, { keyword = '', type }) {
    if (type === 'search') highlightMemoSearch(page.shownRoot, keyword)
    else clearMemoSearch(page.shownRoot)
  },
  [MemoCommand.CURSOR_DISTANCE_FROM_TOP]({ editor }, _params, id) {
    reply(id, MemoCommand.CURSOR_DISTANCE_FROM_TOP, { top: getMemoCaretTop(editor) })
  },
  [MemoCommand.FORMAT_UNDO]: ({ editor }) => editor.history.undo(),
  [MemoCommand.FORMAT_REDO]: ({ editor }) => editor.history.redo(),
  [MemoCommand.SELECT_ALL]({ editor }) {
    console.log('全选命令触发')
    nativeSelectAll(editor)
  },
  [MemoCommand.INSERT_TABLE]: ({ editor }) => insertTable(editor, 2, 2),
  [MemoCommand.TABLE_ROW_ADD_DEL]({ editor }, { index = 0, type }) {
    changeTable(editor, 'row', index, type === 0)
  },
  [MemoCommand.TABLE_COL_ADD_DEL]({ editor }, { index = 0, type }) {
    changeTable(editor, 'column', index, type === 0)
  },
  [MemoCommand.INSERT_DIVIDER]: ({ editor }) => addDivider(editor),
  [MemoCommand.INSERT_QUOTE]({ editor }) {
    const range = editor.getSelection()
    if (range) editor.format('blockquote', !editor.getFormat(range.index).blockquote, 'user')
  },
  [MemoCommand.INSERT_IMAGE]: ({ editor }, { files }) =>
    insertMemoMediaFiles(editor, (files ?? []).map(withoutNulls)),
  [MemoCommand.AUDIO_PLAY_PAUSE]({ editor }) {
    console.log('音频播放停止命令触发')
    resetMemoAudioButtons(editor.root)
  },
  [MemoCommand.EXPORT_FULL_HTML](page, { type }, id) {
    reply(id, MemoCommand.EXPORT_FULL_HTML, { html: getContentText(page, type) })
  },
  [MemoCommand.TODO_COMPLETE_OR_CANCEL](_page, params) {
    console.log('代办事项状态变更')
    sendMemoCommand({ cmdId: MemoCommand.TODO_COMPLETE_OR_CANCEL, params: { ...params } })
  },
  [MemoCommand.SOCKET_MESSAGE](page, { data }) {
    const message = data as ServerMessage | undefined
    if (!message) return
    keepResentChangeUpToDate(message)
    page.receive(message)
  },
  [MemoCommand.SOCKET_MESSAGE_RESPONSE]: (page, { data }) => data && page.receive(data as ServerMessage),
}

/** Commands that do nothing while the memo can't be edited. */
const EDITS: readonly number[] = [
  MemoCommand.FORMAT_UNDO,
  MemoCommand.FORMAT_REDO,
  MemoCommand.INSERT_TABLE,
  MemoCommand.INSERT_DIVIDER,
  MemoCommand.INSERT_IMAGE,
  MemoCommand.TABLE_ROW_ADD_DEL,
  MemoCommand.TABLE_COL_ADD_DEL,
]

/** Commands that leave text and caret alone. They come at any time, and must not disturb who is writing. */
const ASIDES: readonly number[] = [
  MemoCommand.EDITOR_PLACEHOLDER,
  MemoCommand.EDITOR_MIN_HEIGHT,
  MemoCommand.EDITOR_CONTENT_SUMMARY,
  MemoCommand.EDITOR_CONTENT_HEIGHT,
  MemoCommand.CURSOR_DISTANCE_FROM_TOP,
  MemoCommand.AUDIO_PLAY_PAUSE,
  MemoCommand.TODO_COMPLETE_OR_CANCEL,
  MemoCommand.SOCKET_MESSAGE,
  MemoCommand.SOCKET_MESSAGE_RESPONSE,
]

/** Takes what the native app asks for. */
export function handleMemoNativeMessage(page: MemoPage, { cmdId, id, ...message }: NativeMessage): void {
  const params = withoutNulls(message.params ?? {})
  const { editor } = page
  const command = Number(cmdId)
  const run = isFormatCommand(command) ? formatting(command) : COMMANDS[command]
  if (!run) return
  if (ASIDES.includes(command)) {
    run(page, params, id)
    return
  }
  afterWord(editor, () => {
    if (EDITS.includes(command) && !editor.isEnabled()) return
    // What a command does is a step of its own to undo.
    editor.history.cutoff()
    run(page, params, id)
    editor.history.cutoff()
  })
}

function formatting(command: number): Command {
  return ({ editor }, params, id) => {
    applyMemoFormat(editor, command, params)
    replyCursorAttributes(editor, id, params)
  }
}

function keepResentChangeUpToDate({ newRev, padId }: ServerMessage) {
  const stored = newRev && readStored('jsonToSend')
  if (!stored) return
  const request = JSON.parse(stored) as SaveRequest
  if (!request.userChange) return
  store('jsonToSend', JSON.stringify({ ...request, userChange: { ...request.userChange, baseRev: newRev } }))
  store('local_padId', padId ?? '')
}
