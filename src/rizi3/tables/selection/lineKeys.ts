import type { Editor } from '@tiptap/core'
import { Plugin } from '@tiptap/pm/state'
import { writeSliceToClipboard } from '../../blocks/actions/writeSliceToClipboard.ts'
import { clearLines } from '../commands/clearLines.ts'
import { deleteLines } from '../operations/deleteLines.ts'
import { trackTableLine } from '../operations/lineIdentity.ts'
import { linesSlice } from '../operations/lineSlices.ts'
import { selectedLines, selectLines, type TableLineSelection } from './lineSelection.ts'

/** Copies, cuts and empties selected rows or columns with the usual keys, while the editor has the focus. */
export function lineKeys(editor: Editor): Plugin {
  return new Plugin({
    props: {
      handleKeyDown(view, event) {
        const lines = selectedLines(view.state)
        if (!lines || !view.state.selection.empty || event.isComposing) return false
        if (event.key === 'Escape') selectLines(editor, null)
        else if (event.key === 'Backspace' || event.key === 'Delete') clearLines(editor, lines)
        else if (isCommand(event, 'c')) void copyLines(editor, lines)
        else if (isCommand(event, 'x') && view.editable) void cutLines(editor, lines)
        else return false
        return true
      },
    },
  })
}

function isCommand(event: KeyboardEvent, key: string): boolean {
  const isMac = /Mac|iP(hone|ad|od)/.test(navigator.platform)
  return (
    event.key.toLowerCase() === key &&
    (isMac ? event.metaKey : event.ctrlKey) &&
    !event.altKey &&
    !event.shiftKey
  )
}

async function copyLines(
  editor: Editor,
  { tablePos, orientation, indices }: TableLineSelection,
): Promise<boolean> {
  const slice = linesSlice(editor, tablePos, orientation, indices)
  try {
    return slice !== null && (await writeSliceToClipboard(editor.view, slice))
  } catch (error) {
    console.error('Error copying table row/column:', error)
    return false
  }
}

/** Deletes the lines once the clipboard has them, unless somebody changed them meanwhile. */
async function cutLines(editor: Editor, lines: TableLineSelection) {
  const { tablePos, orientation, indices } = lines
  const trackers = indices.map(index => trackTableLine(editor, tablePos, orientation, index))
  if (!(await copyLines(editor, lines)) || editor.isDestroyed || !editor.isEditable) return
  const found = trackers.map(tracker => tracker?.resolve())
  const places = new Set(found.map(place => place?.tablePos))
  const now = new Set(found.map(place => place?.index))
  if (places.size !== 1 || now.size !== indices.length || found.some(place => !place)) return
  deleteLines(editor, found[0]!.tablePos, orientation, [...now] as number[])
}
