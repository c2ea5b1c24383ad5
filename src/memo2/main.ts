/*
 * Starts the memo page and ties it to its surroundings. It builds the page on elements that must
 * already be in the document, reports to the app that the editor is ready, and then sets up the
 * taps, the resizing of pictures and the reports of caret and height. Leaving the page flushes the
 * sync, while coming back or going online resumes it.
 */
import 'quill/dist/quill.core.css'
import './page.css'
import type { Range } from 'quill/core.js'
import { MemoCommand } from './commands.ts'
import { afterWord } from './editor/afterWord.ts'
import { sendCursorAttributes } from './formatting/cursorAttributes.ts'
import { observeImageLoads } from './media/imageLoadObserver.ts'
import { ImageResizeMobile } from './media/imageResizeMobile.ts'
import { MemoPage } from './memoPage.ts'
import { handleMemoNativeMessage } from './nativeCommands.ts'
import { sendMemoCaretPosition, sendMemoCommand, sendMemoContentHeight } from './senders.ts'
import { clearStored } from './storage.ts'
import { setupPieceTaps } from './taps/pieceTaps.ts'
import { setupTableSelectEvents } from './taps/tableSelect.ts'
import { setupTodoToggle } from './taps/todo.ts'

const container = document.getElementById('VorraEditorNewNote')!
const box = container.closest<HTMLElement>('.vorra-editor-box')!
const page = new MemoPage(container, document.getElementById('bodyHtml')!)
const { editor, sync } = page

sendMemoCommand({ cmdId: MemoCommand.EDITOR_INIT_COMPLETE, params: {} })

editor.on('selection-change', (range: Range | null) => {
  // Quill passes null when the editor loses its selection, and then there is no caret to report.
  if (!range) return
  sendCursorAttributes(editor)
  sendMemoCaretPosition(editor)
})
editor.root.addEventListener('input', () => {
  // Every change of the element has the editor compare the whole memo.
  if (editor.root.dataset.placeholder) editor.root.dataset.placeholder = ''
})

clearStored()
sendMemoContentHeight(editor)
setupPieceTaps(box)
setupTodoToggle(editor)
setupTableSelectEvents(editor)
new ImageResizeMobile(editor)

observeImageLoads(box, (image, hasLoaded) => {
  if (hasLoaded) console.log('图片加载完成:', image.src)
  else {
    console.warn('图片加载失败:', image.src)
    window.errorImg?.(image)
  }
  // A picture that settles can change the height of the memo and push the caret to another place,
  // so both are sent again. Without focus there is no caret to follow.
  sendMemoContentHeight(editor)
  if (editor.hasFocus()) sendMemoCaretPosition(editor)
})

// Whatever waits for its time leaves now: the page may never come back.
editor.root.addEventListener('blur', () => sync.flush())
const leave = () => afterWord(editor, () => sync.flush())
addEventListener('pagehide', leave)
// This event comes on hiding and on showing alike; only hiding counts as leaving.
document.addEventListener('visibilitychange', () => document.hidden && leave())
addEventListener('online', () => sync.resume())
if (window.vesk) {
  window.vesk.onPageHide = leave
  window.vesk.onPageShow = () => sync.resume()
  window.vesk.handleNativeMessage = message => handleMemoNativeMessage(page, message)
}
