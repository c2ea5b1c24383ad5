import { TaskItem } from '@tiptap/extension-list'
import type { Node } from '@tiptap/pm/model'
import type { NodeView } from '@tiptap/pm/view'
import { MEMO_ACTIONS } from '../editing/actions.ts'
import { followEditable } from '../editing/focus/followEditable.ts'
import { translate } from '../shell/i18n.ts'

/** A task whose checkbox is disabled while the editor is read-only. Tiptap's takes the focus, and undoes each press. */
export const MemoTaskItem = TaskItem.extend({
  addNodeView() {
    const createView = this.parent?.()
    if (!createView) return null
    return props => {
      const { editor } = props
      const view = createView(props) as NodeView
      const checkbox = (view.dom as HTMLElement).querySelector('input')!
      const follow = () => {
        checkbox.disabled = !editor.isEditable
      }
      follow()
      return {
        ...view,
        // Else ProseMirror reads all tasks again when the right to write changes.
        ignoreMutation: ({ type, target }) => type === 'attributes' && target === checkbox,
        destroy: followEditable(editor, follow),
      }
    }
  },
}).configure({ nested: true, a11y: { checkboxLabel } })

/** The accessible name of a task's checkbox. Tiptap's own is English. */
function checkboxLabel(task: Node): string {
  return task.firstChild?.textContent || translate(MEMO_ACTIONS.taskList.text)
}
