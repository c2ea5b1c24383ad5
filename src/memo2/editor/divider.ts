import type Quill from 'quill/core.js'
import Delta from 'quill-delta'
import { afterWord } from './afterWord.ts'

const DIVIDER = { 'divider-blot': { class: 'ql-divider-container' } }

/** Puts a horizontal line at the caret. */
export function addDivider(editor: Quill): void {
  const index = editor.getSelection()?.index
  if (index === undefined) return
  const [line, offset] = editor.getLine(index)
  const change = new Delta().retain(index)
  if (line && editor.getText(index - offset, line.length() - 1).trim()) change.insert('\n', line.formats())
  insert(editor, change.insert(DIVIDER), change.length())
}

const HYPHENS = '---'

/** Puts a horizontal line in place of the three hyphens that the user's edit has made a line of. */
export function turnHyphensIntoDivider(editor: Quill, edit: Delta): void {
  // The history would not hear of it, and redo its next step in the wrong place.
  if (editor.history.ignoreChange) return
  const last = edit.ops.findLast(op => !op.retain)
  if (!last?.delete && !String(last?.insert).endsWith('-')) return
  const [line, offset] = editor.getLine(endOf(edit))
  if (line?.length() !== HYPHENS.length + 1 || !editor.getSelection()) return
  const start = endOf(edit) - offset
  if (editor.getText(start, HYPHENS.length) !== HYPHENS) return
  insert(editor, new Delta().retain(start).delete(HYPHENS.length).insert(DIVIDER), start + 1)
}

/** Where an edit ends in the changed memo. */
function endOf(edit: Delta): number {
  return edit.length() - edit.ops.reduce((sum, op) => sum + (op.delete ?? 0), 0)
}

function insert(editor: Quill, change: Delta, caret: number) {
  editor.updateContents(change, 'user')
  editor.setSelection(caret, 'silent')
}

/** Selects the divider that is tapped. */
export function setupDividerInteraction(editor: Quill): void {
  editor.root.addEventListener('click', ({ target }) => {
    for (const each of editor.root.querySelectorAll('.ql-divider-container.selected')) {
      each.classList.remove('selected')
    }
    const divider = (target as Element).closest('.ql-divider-container')
    const blot = divider && editor.scroll.find(divider)
    if (!blot) return
    divider.classList.add('selected')
    afterWord(editor, () => editor.setSelection(editor.getIndex(blot), 1, 'silent'))
  })
}
