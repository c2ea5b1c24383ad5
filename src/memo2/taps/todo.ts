import type Quill from 'quill/core.js'
import { MemoCommand } from '../commands.ts'
import { afterWord } from '../editor/afterWord.ts'
import { sendMemoCommand } from '../senders.ts'

const OTHER: Readonly<Record<string, string>> = { checked: 'unchecked', unchecked: 'checked' }

/** Ticks and unticks items of checklists, and tells the app. In a memo that can't be edited it only tells the app. */
export function setupTodoToggle(editor: Quill): void {
  let touched: { item: HTMLElement; status: string } | undefined

  const itemAt = ({ target }: Event) => {
    const item = (target as Element).matches('.ql-ui') && (target as Element).closest<HTMLElement>('li')
    // The card of another memo shows its items, too.
    return item && OTHER[item.dataset.list ?? ''] && editor.scroll.find(item) ? item : undefined
  }

  editor.root.addEventListener('pointerdown', event => {
    const item = itemAt(event)
    touched = item && { item, status: item.dataset.list! }
  })
  // Keeps the keyboard away.
  editor.root.addEventListener('mousedown', event => itemAt(event) && event.preventDefault())
  editor.root.addEventListener('click', event => {
    const item = itemAt(event)
    if (!item) return
    event.preventDefault()
    event.stopPropagation()
    const previousStatus = touched?.item === item ? touched.status : item.dataset.list!
    const newStatus = OTHER[previousStatus]
    afterWord(editor, () => {
      editor.blur()
      const blot = editor.scroll.find(item)
      if (blot) editor.formatLine(editor.getIndex(blot), 1, 'list', newStatus, 'user')
      report(item, previousStatus, newStatus)
    })
  })
}

function report(item: HTMLElement, previousStatus: string, newStatus: string) {
  const content = Array.from(item.childNodes, node =>
    node instanceof Element && node.matches('.ql-ui') ? '' : node.textContent,
  )
  sendMemoCommand({
    cmdId: MemoCommand.TODO_COMPLETE_OR_CANCEL,
    params: {
      listItemIndex: [...item.parentElement!.children].indexOf(item),
      previousStatus,
      newStatus,
      content: content.join('').trim(),
      completeFlag: newStatus === 'checked',
    },
  })
}
