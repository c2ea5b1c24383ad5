import type { Editor } from '@tiptap/core'
import type { Transaction } from '@tiptap/pm/state'
import { clearEditorSelection } from '../../editing/focus/clearEditorSelection.ts'
import { areFocusEffectsSuppressed, onFocusEffectsResumed } from '../../editing/focus/focusGuards.ts'
import { hostBus } from '../../shell/bus/hostBus.ts'
import { useEditorStore } from '../../shell/editorStore.ts'
import { mayEditNow } from '../../shell/editRight.ts'
import { noteFocus } from '../hostCommands/undoInFocus.ts'
import { followStore } from './followStore.ts'
import { reportSelectionChange } from './selectionReport.ts'

declare module '../../shell/bus/hostEvents.ts' {
  interface ToHost {
    /** Whether somebody writes in the memo, so that the host shows or hides its toolbar. */
    'editor.active.change': { active: boolean }
  }
}

/** Tells the host what its toolbar has to show. */
export function reportSelection(editor: Editor): () => void {
  const { dom } = editor.view
  const report = ({ transaction }: { transaction: Transaction }) =>
    reportSelectionChange(editor, transaction, 'onSelectionUpdate')
  const reportWord = () => reportSelectionChange(editor, undefined, 'onSelectionUpdate')
  const reportOnFocus = ({ target }: FocusEvent) => {
    noteFocus(editor, target as Element)
    if (!areFocusEffectsSuppressed()) reportSelectionChange(editor, undefined, 'onFocus')
  }
  // The selection stays when its text gets another format, or the next letter will have one.
  const reportFormat = (change: { transaction: Transaction }) => {
    if (change.transaction.docChanged || change.transaction.storedMarksSet) report(change)
  }
  editor.on('selectionUpdate', report)
  editor.on('transaction', reportFormat)
  // Also when a field of a block gets it.
  dom.addEventListener('focusin', reportOnFocus)
  dom.addEventListener('compositionend', reportWord)
  return () => {
    editor.off('selectionUpdate', report)
    editor.off('transaction', reportFormat)
    dom.removeEventListener('focusin', reportOnFocus)
    dom.removeEventListener('compositionend', reportWord)
    reportSelectionChange.cancel()
  }
}

/**
 * Keeps the focus out of the memo while the host doesn't grant writing. In the native app the element isn't editable
 * then, and a reader may focus it to select text.
 */
export function refuseFocus(editor: Editor): () => void {
  const refuse = () => {
    const { dom } = editor.view
    if (useEditorStore.getState().editGranted || dom.contentEditable !== 'true') return
    dom.blur()
    clearEditorSelection(editor)
  }
  editor.on('focus', refuse)
  return () => void editor.off('focus', refuse)
}

/** Between two fields the focus is nowhere for a moment; the host need not hear of that. */
const FOCUS_SETTLES = 100

/** Tells the host whether its toolbar is needed at all. */
export function reportFocus(editor: Editor): () => void {
  let timer: ReturnType<typeof setTimeout> | undefined
  // A reader who selects text has the focus, too.
  const isWriting = () => editor.isFocused && editor.view.dom.contentEditable === 'true'
  const report = () => {
    clearTimeout(timer)
    if (areFocusEffectsSuppressed()) return
    timer = setTimeout(() => hostBus.emit('editor.active.change', { active: isWriting() }), FOCUS_SETTLES)
  }
  const endFollowing = followStore(state => mayEditNow(state) && state.editGranted, report)
  const endResuming = onFocusEffectsResumed(report)
  editor.on('focus', report)
  editor.on('blur', report)
  return () => {
    endResuming()
    editor.off('focus', report)
    editor.off('blur', report)
    endFollowing()
    clearTimeout(timer)
  }
}
