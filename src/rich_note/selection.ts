import { callApp } from './nativeApp.ts'
import { readNote } from './readNote.ts'

let savedSelection: Range | undefined

/** Tells the app on every selection change what is selected, and keeps the place for later. */
export function reportSelections() {
  document.addEventListener('selectionchange', () => {
    const selection = getSelection()
    const range = selection?.rangeCount ? selection.getRangeAt(0) : undefined
    const html = range && !range.collapsed ? readNote(range) : ''
    log('savedSelection0', savedSelection)
    if (range) savedSelection = range.cloneRange()
    log('onSelectedHTML_change', html)
    log('savedSelection1', savedSelection)
    callApp('onSelectedHTML', html)
  })
}

/** Selects again what was selected last, also after the app's own controls have taken the focus. */
export function restoreSelection() {
  if (!savedSelection?.startContainer.isConnected) return
  const selection = getSelection()!
  log('restoreSelection0', savedSelection)
  selection.removeAllRanges()
  selection.addRange(savedSelection)
  log('restoreSelection1', savedSelection)
}

/** Writes text, never a range itself: the console would keep it alive, and each of them slows every edit down. */
function log(what: string, value: unknown) {
  console.log(`my_editor_${what}:`, String(value ?? ''))
}
