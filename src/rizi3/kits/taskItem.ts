import { TaskItem } from '@tiptap/extension-list'
import type { Node } from '@tiptap/pm/model'
import type { NodeView } from '@tiptap/pm/view'
import { MEMO_ACTIONS } from '../editing/actions.ts'
import { followEditable } from '../editing/focus/followEditable.ts'
import { translate } from '../shell/i18n.ts'

/**
 * A task whose checkbox is disabled while the editor is read-only: Tiptap's takes the focus then, and undoes each press.
 * Under a finger, ticking a task brings up no keyboard; whoever ticks it with a key stays there.
 */
export const MemoTaskItem = TaskItem.extend({
  addNodeView() {
    const createView = this.parent?.()
    if (!createView) return null
    return props => {
      const { editor, getPos } = props
      const view = createView(props) as NodeView
      const checkbox = (view.dom as HTMLElement).querySelector('input')!
      const follow = () => {
        checkbox.disabled = !editor.isEditable
      }
      follow()
      const tick = (event: Event) => {
        const position = getPos()
        const isByMouse = !checkbox.matches(':focus') && !matchMedia('(pointer: coarse)').matches
        if (event.target !== checkbox || editor.isFocused || isByMouse || position === undefined) return
        // Tiptap's own listener focuses the editor.
        event.stopPropagation()
        editor.view.dispatch(editor.state.tr.setNodeAttribute(position, 'checked', checkbox.checked))
      }
      view.dom.addEventListener('change', tick, { capture: true })
      return {
        ...view,
        // Else a key pressed on the checkbox replaces what is selected in the memo, and Tab leads back there.
        stopEvent: ({ type, target }) => type.startsWith('key') && target === checkbox,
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
