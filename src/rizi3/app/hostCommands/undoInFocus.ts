import type { Editor } from '@tiptap/core'
import { runAction } from '../../editing/actions.ts'
import { isApple } from '../../ui/controls/shortcutLabels.ts'

/** What has the focus in the memo and keeps a history of its own: a caption, the notes of a meeting, a database. */
export function partWithHistory({ isEditable, view: { dom, root } }: Editor): HTMLElement | null {
  const part = isEditable && root.activeElement
  if (!(part instanceof HTMLElement) || part === dom || !dom.contains(part)) return null
  return part.matches(':read-write, [data-grid-surface] *') ? part : null
}

/** Undo or redo of the host's toolbar. Does what the keys for it do where somebody is writing. */
export function undoInFocus(editor: Editor, direction: 'undo' | 'redo') {
  const part = partWithHistory(editor)
  if (!part) return void runAction(editor, direction)
  if (part.closest('[data-grid-surface]')) {
    // A finger opens each cell that it selects. The cell stores what was typed, and its table takes the keys again.
    part.blur()
    part.focus({ preventScroll: true })
  }
  const keys = new KeyboardEvent('keydown', {
    key: 'z',
    keyCode: 90,
    shiftKey: direction === 'redo',
    [isApple() ? 'metaKey' : 'ctrlKey']: true,
    bubbles: true,
    cancelable: true,
    composed: true,
  })
  // Plain fields leave them to the browser, which ignores keys that a page makes.
  if (part.dispatchEvent(keys)) document.execCommand(direction)
}
