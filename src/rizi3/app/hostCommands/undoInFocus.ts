import type { Editor } from '@tiptap/core'
import { runAction } from '../../editing/actions.ts'
import { pageSelection } from '../../editing/selection/pageSelection.ts'
import { isApple } from '../../ui/isApple.ts'

/** What had the focus last in the memo. The app's panels take it from a database, whose cell is still selected then. */
const lastFocused = new WeakMap<Editor, { element: Element; database: Element | null }>()

export function noteFocus(editor: Editor, element: Element) {
  lastFocused.set(editor, { element, database: element.closest('[data-grid-surface]') })
}

/** The tables of a database change with the grouping of its rows, and those of groups go while they are out of sight. */
function lastPart(editor: Editor) {
  const { element, database } = lastFocused.get(editor) ?? {}
  if (element?.isConnected) return element
  return database?.querySelector('.grid-cell-input') ?? database?.firstElementChild
}

/** What has the focus and keeps a history of its own: a caption, the notes of a meeting, a comment, a database. */
export function partWithHistory(editor: Editor): HTMLElement | null {
  const { dom, root } = editor.view
  const focused = root.activeElement === document.body ? null : root.activeElement
  const part = focused ?? lastPart(editor)
  if (!editor.isEditable || !(part instanceof HTMLElement) || part === dom) return null
  const isInDatabase = dom.contains(part) && part.matches('[data-grid-surface] *')
  return isInDatabase || focused?.matches(':read-write') ? part : null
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
    // Without Shift, which ProseMirror would take for held when somebody pastes next.
    key: direction === 'undo' ? 'z' : 'y',
    [isApple() ? 'metaKey' : 'ctrlKey']: true,
    bubbles: true,
    cancelable: true,
    composed: true,
  })
  // Plain fields leave them to the browser, which ignores keys that a page makes. Of an editor with nothing left to undo,
  // the browser would take other letters: it doesn't know what ProseMirror has changed since.
  if (part.dispatchEvent(keys) && !part.matches('.ProseMirror')) undoInField(editor, part, direction)
}

/**
 * Where the field has nothing left to undo, `execCommand` goes on in the memo in Chromium, past ProseMirror and without
 * `beforeinput`. It changes nothing in a memo that isn't editable, but takes the caret there.
 */
function undoInField({ view }: Editor, field: HTMLElement, direction: 'undo' | 'redo') {
  // Already "false" in the native app while the host doesn't grant writing.
  const { contentEditable } = view.dom
  view.dom.contentEditable = 'false'
  document.execCommand(direction)
  view.dom.contentEditable = contentEditable
  if (field instanceof HTMLInputElement || field instanceof HTMLTextAreaElement)
    field.setSelectionRange(field.selectionStart, field.selectionEnd)
  else if (!field.contains(pageSelection(view)?.anchorNode ?? null))
    getSelection()?.collapse(field, field.childNodes.length)
}
