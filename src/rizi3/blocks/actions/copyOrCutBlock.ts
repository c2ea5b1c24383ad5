import type { Editor } from '@tiptap/core'
import type { Slice } from '@tiptap/pm/model'
import { holdsBlock } from '../../editing/content/holdsBlock.ts'
import { asOneUndoStep } from '../../editing/yjs/asOneUndoStep.ts'
import { findBlock } from '../../editing/yjs/relativePositions.ts'
import { deleteBlocks, getBlockRange } from './blockRange.ts'
import { GRID_GUARD_BYPASS_META, gridBlockClipboard, guardGridTableCopy } from './gridBlocks.ts'
import { copyBeforeCut } from './waitingCut.ts'
import { writeSliceToClipboard } from './writeSliceToClipboard.ts'

/**
 * "changed": the block is on the clipboard, and stays, because somebody edited it meanwhile. "undone": it stays, because
 * the cut was undone before the clipboard had it.
 */
type CopyOutcome = 'ok' | 'failed' | 'blocked' | 'changed' | 'undone'

interface CopyOptions {
  cut?: boolean
  /** Asked again before anything is deleted. */
  isAllowed?(): boolean
  write?(slice: Slice): Promise<boolean>
  /** Whether the editor has the focus afterwards. */
  refocus?: boolean
}

/** The editors whose clipboard is being written. */
const busy = new WeakSet<Editor>()

/** Copies or cuts one block, a folded heading with its section. Never rejects. */
export async function copyOrCutBlock(
  editor: Editor,
  position: number,
  { cut = false, isAllowed = () => true, write, refocus = true }: CopyOptions = {},
): Promise<CopyOutcome> {
  const mayAct = () => !editor.isDestroyed && editor.isEditable && isAllowed()
  const range = mayAct() && getBlockRange(editor, position)
  if (!range || busy.has(editor)) return 'failed'
  const slice = editor.state.doc.slice(range.from, range.to)
  if (!guardGridTableCopy(editor, slice.content, true).ok) return 'blocked'

  busy.add(editor)
  try {
    const { id } = editor.state.doc.nodeAt(position)!.attrs
    /** Somebody else may have moved or edited the block while the clipboard was written. */
    const rangeNow = () => {
      const found = mayAct() && (id ? findBlock(editor.state.doc, id)?.position : position)
      const now = typeof found === 'number' ? getBlockRange(editor, found) : null
      return now && editor.state.doc.slice(now.from, now.to).eq(slice) ? now : null
    }
    const remove = () => {
      const now = rangeNow()
      if (!now) return
      const transaction = deleteBlocks(editor.state.tr, now)
        .setMeta(GRID_GUARD_BYPASS_META, true)
        .setMeta('uiEvent', 'cut')
      asOneUndoStep(editor, () => editor.view.dispatch(transaction.scrollIntoView()))
    }

    const toClipboard = write ?? (() => writeSliceToClipboard(editor.view, slice, { requireRichText: true }))
    if (!cut && !(await toClipboard(slice))) return 'failed'
    if (cut) {
      const copied = await copyBeforeCut(editor, toClipboard(slice))
      if (copied !== 'copied') return copied
      if (!rangeNow()) return 'changed'
      const tables = holdsBlock(slice.content, 'gridTable') && gridBlockClipboard(editor)
      if (tables) {
        if (!(await tables.cut(slice, () => rangeNow() !== null, remove))) return 'failed'
      } else remove()
    }
    if (refocus && !editor.isDestroyed) editor.commands.focus()
    return 'ok'
  } catch (error) {
    console.warn('[copyOrCutBlock]', error)
    return 'failed'
  } finally {
    busy.delete(editor)
  }
}
