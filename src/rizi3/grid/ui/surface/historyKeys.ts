import { type GridSession, gridTrace } from '../../core/index.ts'

/** Undo and redo for a table. Fields in which somebody types keep their own. */
export function historyKeys({ history }: GridSession): (event: KeyboardEvent) => void {
  return event => {
    const isCommand = (event.ctrlKey || event.metaKey) && !event.altKey
    const key = event.key.toLowerCase()
    if (!isCommand || (key !== 'z' && key !== 'y') || isTyping(event.composedPath()[0])) return
    event.preventDefault()
    const isRedo = key === 'y' || event.shiftKey
    if (!(isRedo ? history.canRedo() : history.canUndo())) return
    const replay = isRedo ? history.redo() : history.undo()
    replay.catch(error => gridTrace('history:重放失败', { error }))
  }
}

/** A field that can't be clicked, such as that of a selected cell, only catches keys. */
function isTyping(target: EventTarget | undefined): boolean {
  if (!(target instanceof HTMLElement)) return false
  if (target.isContentEditable) return true
  if (!target.matches('input, textarea, select') || target.style.pointerEvents === 'none') return false
  return !(target as HTMLInputElement).readOnly
}
