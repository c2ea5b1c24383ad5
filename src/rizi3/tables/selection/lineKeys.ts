import type { Editor } from '@tiptap/core'
import { keydownHandler } from '@tiptap/pm/keymap'
import { type EditorState, Plugin, Selection } from '@tiptap/pm/state'
import { CellSelection } from '@tiptap/pm/tables'
import { copyBeforeCut } from '../../blocks/actions/waitingCut.ts'
import { writeSliceToClipboard } from '../../blocks/actions/writeSliceToClipboard.ts'
import { dismissEditorFocus } from '../../editing/focus/focusGuards.ts'
import { asOneUndoStep } from '../../editing/yjs/asOneUndoStep.ts'
import { getHostProps } from '../../shell/config/hostConfiguration.ts'
import { hasHoverTools } from '../../shell/config/viewScene.ts'
import { clearLines } from '../commands/clearLines.ts'
import { deleteLines } from '../operations/deleteLines.ts'
import { trackTableLine } from '../operations/lineIdentity.ts'
import { linesSlice } from '../operations/lineSlices.ts'
import { expandLinesOverMergedSpans } from '../operations/moveLines.ts'
import { selectedLines, selectLines, type TableLineSelection, unselectLines } from './lineSelection.ts'

/**
 * Copies, cuts and empties selected rows or columns with the usual keys. The editor has lost the focus to them, so that
 * nobody writes where the caret was: the keys arrive at the window.
 */
export function lineKeys(editor: Editor): Plugin {
  const onLines = (act: (lines: TableLineSelection) => unknown) => (state: EditorState) => {
    const lines = selectedLines(state)
    if (lines) void act(lines)
    return lines !== null
  }
  /** The lines with all others that merged cells tie to them. */
  const whole = ({ tablePos, orientation, indices }: TableLineSelection) => ({
    tablePos,
    orientation,
    indices: expandLinesOverMergedSpans(editor, tablePos, orientation, indices),
  })
  /** Cuts the lines. Others that merged cells tie to them are selected first, and all are copied: the next press cuts them. */
  const cut = (lines: TableLineSelection) => {
    const all = whole(lines)
    if (all.indices.length === lines.indices.length) return cutLines(editor, lines)
    selectLines(editor, all)
    return copyLines(editor, all)
  }
  const clear = onLines(lines => asOneUndoStep(editor, () => clearLines(editor, lines)))
  const redo = onLines(() => editor.commands.redo())
  /** With the focus, the browser pastes into the first cell of the lines, and on from there. */
  const paste = (state: EditorState) => {
    if (selectedLines(state) && editor.isEditable) unselectLines(editor)
    return false
  }
  const handleKey = keydownHandler({
    Escape: onLines(() => unselectLines(editor)),
    Backspace: clear,
    Delete: clear,
    'Mod-c': onLines(lines => copyLines(editor, whole(lines))),
    'Mod-x': onLines(lines => editor.isEditable && cut(lines)),
    'Mod-z': onLines(() => editor.commands.undo()),
    'Mod-Shift-z': redo,
    'Mod-y': redo,
    'Mod-v': paste,
    'Mod-Shift-v': paste,
    // It would scroll the page.
    Space: onLines(() => {}),
  })
  return new Plugin({
    props: {
      // A tap also gives the focus back on phones, and with it ProseMirror restores the selected cells: the next letter would
      // replace them.
      handleClick(view, pos) {
        const { doc, selection, tr } = view.state
        if (!(selection instanceof CellSelection) || hasHoverTools(getHostProps())) return false
        view.dispatch(tr.setSelection(Selection.near(doc.resolve(pos))))
        view.focus()
        return true
      },
      handleDOMEvents: {
        // A click at the caret's place changes no selection.
        mousedown: ({ state }) => void (selectedLines(state) && selectLines(editor, null)),
        // A resized column or a button of the host gives the focus back. Phones keep their keyboard.
        focus({ state, dom }) {
          const isAway = selectedLines(state) !== null && hasHoverTools(getHostProps())
          if (isAway) dismissEditorFocus(dom)
          return isAway
        },
      },
    },
    view(view) {
      const press = (event: KeyboardEvent) => {
        if (!needsKeys(event) && handleKey(view, event)) event.preventDefault()
      }
      window.addEventListener('keydown', press)
      return {
        // Undo can take the selected lines away, and redo brings them back selected.
        update({ state, dom }, before) {
          const areSelected = selectedLines(state) !== null
          if (areSelected === (selectedLines(before) !== null) || !hasHoverTools(getHostProps())) return
          if (areSelected) dismissEditorFocus(dom)
          else if (document.activeElement === document.body) view.focus()
        },
        destroy: () => window.removeEventListener('keydown', press),
      }
    },
  })
}

/** Whether the focus is on something that has a use for the keys itself. */
function needsKeys(event: KeyboardEvent): boolean {
  const [target] = event.composedPath()
  return (
    target instanceof HTMLElement &&
    (target.isContentEditable ||
      target.closest('input, textarea, [role=dialog], [role=menu]') !== null ||
      (event.key === ' ' && target.closest('button') !== null))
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
  const copied = await copyBeforeCut(editor, copyLines(editor, lines))
  if (copied !== 'copied' || editor.isDestroyed || !editor.isEditable) return
  const found = trackers.map(tracker => tracker?.resolve())
  const places = new Set(found.map(place => place?.tablePos))
  const now = new Set(found.map(place => place?.index))
  if (places.size !== 1 || now.size !== indices.length || found.some(place => !place)) return
  deleteLines(editor, found[0]!.tablePos, orientation, [...now] as number[], 'cut')
  unselectLines(editor)
}
