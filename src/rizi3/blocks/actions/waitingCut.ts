import type { Editor } from '@tiptap/core'

const waiting = new WeakMap<Editor, () => void>()

/** Waits until the clipboard has what is to be cut; on a busy machine or in an app that takes a while. */
export async function copyBeforeCut(
  editor: Editor,
  copying: Promise<boolean>,
): Promise<'copied' | 'failed' | 'undone'> {
  const undone = new Promise<'undone'>(resolve => waiting.set(editor, () => resolve('undone')))
  const copied = copying.then(isCopied => (isCopied ? 'copied' : 'failed'))
  try {
    return await Promise.race([undone, copied])
  } finally {
    waiting.delete(editor)
  }
}

/** Takes back a cut that still waits for the clipboard. Without it, undo would take back the step before the cut. */
export function undoWaitingCut(editor: Editor): boolean {
  const undo = waiting.get(editor)
  undo?.()
  return undo !== undefined
}
