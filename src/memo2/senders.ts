import type Quill from 'quill/core.js'
import type { NativeRequest } from '../bridge/messages.ts'
import { MemoCommand } from './commands.ts'
import { getMemoCaretTop } from './formatting/caretTop.ts'

/** Tells the native app something. Outside the app nobody hears it. */
export function sendMemoCommand({ cmdId, params }: NativeRequest): void {
  window.vesk?.sendMessage({ cmdId, params })
}

/** Answers a request of the native app. */
export function reply(id: string, cmdId: number, res: Record<string, unknown>): void {
  window.vesk?.sendResponse({ id, cmdId, res: { code: 0, ...res } })
}

/** Tells how high the memo is. */
export function sendMemoContentHeight(editor: Quill): void {
  const box = editor.root.closest<HTMLElement>('.vorra-editor-box') ?? editor.root
  sendMemoCommand({ cmdId: MemoCommand.EDITOR_CONTENT_HEIGHT, params: { code: 0, height: box.offsetHeight } })
}

const SETTLE_DELAY = 10

/** Tells where the caret is, once the page has settled. */
export function sendMemoCaretPosition(editor: Quill): void {
  setTimeout(() => reportCaret(editor), SETTLE_DELAY)
}

let layoutTimer: ReturnType<typeof setTimeout> | undefined

/** After edits: tells where the caret is and how high the memo has become. */
export function sendMemoLayout(editor: Quill): void {
  clearTimeout(layoutTimer)
  layoutTimer = setTimeout(() => {
    reportCaret(editor)
    sendMemoContentHeight(editor)
  }, SETTLE_DELAY)
}

function reportCaret(editor: Quill) {
  const top = getMemoCaretTop(editor)
  sendMemoCommand({ cmdId: MemoCommand.CURSOR_POSITION_CHANGE, params: { code: 0, top } })
}
