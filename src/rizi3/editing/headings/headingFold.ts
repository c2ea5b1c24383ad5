/*
 * Ties the fold state into an editor as a ProseMirror plugin. The state starts from the folds
 * stored for the memo and follows each transaction. After that, appendTransaction opens sections
 * and moves the selection where a change calls for it, and the view stores the folded set once it
 * is another one. Without a docKey nothing is loaded or stored.
 */
import { Extension } from '@tiptap/core'
import { Plugin } from '@tiptap/pm/state'
import { addStyles } from '../../ui/styleRoot.ts'
import { enterBelowFold } from './foldKeys.ts'
import {
  computeHiddenRanges,
  type FoldState,
  type Folds,
  foldPluginKey,
  getFoldState,
  reduceFoldState,
} from './foldState.ts'
import { loadFolded, saveFolded } from './foldStorage.ts'
import { followChange, startFolds } from './followChange.ts'
import styles from './headingFold.css?inline'
import { dropSection } from './sectionDrag.ts'
import { unfoldsAfter } from './unfoldsAfter.ts'
import { visibleSelection } from './visibleSelection.ts'

addStyles(styles, 'document')

/** Lets a person fold the sections of a memo. What is folded stays on the device, under `docKey`. */
export const HeadingFold = Extension.create<{ docKey: string | null }>({
  name: 'headingFold',

  addOptions: () => ({ docKey: null }),

  addKeyboardShortcuts: () => ({ Enter: enterBelowFold }),

  addProseMirrorPlugins() {
    return [createHeadingFoldPlugin(this.options.docKey)]
  },
})

export function createHeadingFoldPlugin(docKey: string | null): Plugin<FoldState> {
  return new Plugin<FoldState>({
    key: foldPluginKey,
    state: {
      init: (_config, { doc }) => startFolds(doc, docKey ? loadFolded(docKey) : new Set()),
      apply: followChange,
    },
    appendTransaction(transactions, before, state) {
      const fold = getFoldState(state)!
      if (!fold.hidden.size) return null
      const actions = unfoldsAfter(transactions, before, state)
      // The selection has to suit what will be hidden once these actions have run, so they are
      // tried on the current folds here. The state itself changes only with the appended
      // transaction.
      const hidden = actions.length
        ? computeHiddenRanges(state.doc, actions.reduce<Folds>(reduceFoldState, fold))
        : fold.hidden
      const selection = visibleSelection(state, hidden, before.selection.from)
      // ProseMirror asks again after an appended transaction, so null is needed to end the round.
      if (!actions.length && !selection) return null
      const transaction = state.tr.setMeta(foldPluginKey, actions)
      return selection ? transaction.setSelection(selection) : transaction
    },
    props: {
      decorations: state => getFoldState(state)?.decos,
      handleDrop: (view, event, _slice, isMove) => dropSection(view, event, isMove),
    },
    view: () => ({
      update({ state }, before) {
        const { folded } = getFoldState(state)!
        // Sets are compared by identity, so a change that keeps the set costs no write.
        if (docKey && folded !== getFoldState(before)?.folded) saveFolded(docKey, folded)
      },
    }),
  })
}
