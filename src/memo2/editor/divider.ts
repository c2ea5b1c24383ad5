import type Quill from 'quill/core.js'
import Delta from 'quill-delta'

const DIVIDER = { 'divider-blot': { class: 'ql-divider-container' } }

/** Puts a horizontal line at the caret: for the toolbar, or in place of a line of "---" that the user has written. */
export function addDivider(editor: Quill, trigger: 'toolbar' | 'textchange'): void {
  const index = editor.getSelection()?.index
  if (index === undefined) return
  const [line, offset] = editor.getLine(index)
  if (!line) return
  const start = index - offset
  const text = editor.getText(start, line.length() - 1)
  if (trigger === 'toolbar') {
    if (text.trim()) insert(editor, new Delta().retain(index).insert('\n').insert(DIVIDER), index + 2)
    else insert(editor, new Delta().retain(index).insert(DIVIDER), index + 1)
  } else if (text === '---' && line.length() === 4) {
    insert(editor, new Delta().retain(start).delete(3).insert(DIVIDER), start + 1)
  }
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
    editor.setSelection(editor.getIndex(blot), 1, 'silent')
  })
}
