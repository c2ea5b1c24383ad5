import type { Editor } from '@tiptap/core'
import { mayEditNow } from '../../shell/editRight.ts'
import { ensureBlockIds } from '../blockIds.ts'

/**
 * Switches the editor of the open memo between editing and reading, as far as the memo may be edited now. Answers
 * whether the editor followed.
 */
export function setEditorEditable(editor: Editor | null | undefined, editable: boolean): boolean {
  if (!editor || editor.isDestroyed) {
    console.warn('[setEditorEditable] Editor 不存在，无法设置可编辑状态')
    return false
  }
  const wanted = editable && mayEditNow()
  if (editor.options.editable === wanted) return true
  console.log('[setEditorEditable]', !wanted, '→', wanted)
  try {
    editor.setEditable(wanted, false)
  } catch (error) {
    console.error('[setEditorEditable] 设置可编辑状态时出错:', error)
    return false
  }
  editor.emit('editableChange')
  const repaired = ensureBlockIds(editor)
  if (repaired) console.log('[setEditorEditable] ids added:', repaired)
  return editor.isEditable === wanted
}
