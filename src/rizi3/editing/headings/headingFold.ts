import { Extension } from '@tiptap/core'
import type { Node } from '@tiptap/pm/model'
import {
  type EditorState,
  NodeSelection,
  Plugin,
  Selection,
  TextSelection,
  type Transaction,
} from '@tiptap/pm/state'
import { ySyncPluginKey } from '@tiptap/y-tiptap'
import { addStyles } from '../../ui/styleRoot.ts'
import { comesFromSharedDocument } from '../repairDocument.ts'
import { showFolds } from './foldDecorations.ts'
import { enterBelowFold, eraseBesideFold } from './foldKeys.ts'
import {
  computeHiddenRanges,
  type FoldAction,
  type FoldState,
  type Folds,
  foldActionsOf,
  foldPluginKey,
  getFoldState,
  type HiddenRanges,
  idsHiding,
  positionOfBlock,
  reduceFoldState,
} from './foldState.ts'
import { loadFolded, saveFolded } from './foldStorage.ts'
import styles from './headingFold.css?inline'
import { buildHeadingOutline, positionInId } from './headingOutline.ts'
import { keepShown } from './keepShown.ts'
import { dragSelectedSection, dropSection } from './sectionDrag.ts'

addStyles(styles)

/** Lets a person fold the sections of a memo. What is folded stays on the device, under `docKey`. */
export const HeadingFold = Extension.create<{ docKey: string | null }>({
  name: 'headingFold',

  addOptions: () => ({ docKey: null }),

  addKeyboardShortcuts: () => ({
    Backspace: eraseBesideFold(-1),
    Delete: eraseBesideFold(1),
    Enter: enterBelowFold,
  }),

  addProseMirrorPlugins() {
    return [createHeadingFoldPlugin(this.options.docKey)]
  },
})

export function createHeadingFoldPlugin(docKey: string | null): Plugin<FoldState> {
  return new Plugin<FoldState>({
    key: foldPluginKey,
    state: {
      init(_config, { doc }) {
        const folds = { folded: docKey ? loadFolded(docKey) : new Set<string>(), boundaries: new Map() }
        const sections = lookAtSections(doc, folds)
        const decos = showFolds(doc, sections.hidden, sections.foldable)
        return { ...folds, ...sections, drag: null, decos }
      },
      apply: followChange,
    },
    appendTransaction(transactions, before, state) {
      const fold = getFoldState(state)!
      if (!fold.hidden.size) return null
      const actions = unfoldsAfter(transactions, before, state)
      const hidden = actions.length
        ? lookAtSections(state.doc, actions.reduce<Folds>(reduceFoldState, fold)).hidden
        : fold.hidden
      const selection = visibleSelection(state, hidden, before.selection.from)
      if (!actions.length && !selection) return null
      const transaction = state.tr.setMeta(foldPluginKey, actions)
      return selection ? transaction.setSelection(selection) : transaction
    },
    props: {
      decorations: state => getFoldState(state)?.decos,
      handleDOMEvents: { dragstart: dragSelectedSection },
      handleDrop: (view, event, _slice, isMove) => dropSection(view, event, isMove),
    },
    view: () => ({
      update({ state }, before) {
        const { folded } = getFoldState(state)!
        if (docKey && folded !== getFoldState(before)?.folded) saveFolded(docKey, folded)
      },
    }),
  })
}

function followChange(transaction: Transaction, fold: FoldState, { doc: before }: EditorState): FoldState {
  const actions = foldActionsOf(transaction)
  const { doc, docChanged } = transaction
  if (!actions.length && !docChanged) return fold

  const followed = docChanged ? followPositionIds(fold, transaction) : fold
  const next = { ...fold, ...actions.reduce<Folds>(reduceFoldState, followed) }
  for (const action of actions) {
    if (action.type === 'beginSectionDrag') next.drag = { headingId: action.id }
    if (action.type === 'endSectionDrag') next.drag = null
  }
  const isSame = !actions.length && !fold.hasPositionIds && hasSameSections(before, doc)
  if (!isSame) Object.assign(next, lookAtSections(doc, next))
  if (!isSame || docChanged) next.decos = showFolds(doc, next.hidden, next.foldable)
  return next
}

function lookAtSections(doc: Node, folds: Folds): Pick<FoldState, 'hidden' | 'foldable' | 'hasPositionIds'> {
  const outline = buildHeadingOutline(doc)
  const foldable = new Set(outline.filter(heading => heading.foldable).map(heading => heading.id))
  return {
    hidden: computeHiddenRanges(outline, doc, folds),
    foldable,
    hasPositionIds: [...foldable].some(id => positionInId(id) !== undefined),
  }
}

/** Whether a change left the headings, their sections and the blocks in them as they were. It is asked at every letter. */
function hasSameSections(before: Node, after: Node): boolean {
  return (
    before.childCount === after.childCount &&
    before.children.every((block, index) => {
      const now = after.child(index)
      return block === now || (block.attrs.id === now.attrs.id && rankOf(block) === rankOf(now))
    })
  )
}

/** The level of a heading that can be folded, 0 for any other block. A heading without text still ends a section. */
function rankOf({ type, attrs, content }: Node): number {
  if (type.name !== 'heading') return 0
  return content.size ? attrs.level : -attrs.level
}

/** An id that was made of a position changes with it. */
function followPositionIds({ folded, boundaries }: Folds, transaction: Transaction): Folds {
  if (![...folded].some(id => positionInId(id) !== undefined)) return { folded, boundaries }
  const before = buildHeadingOutline(transaction.before)
  const after = buildHeadingOutline(transaction.doc)

  function follow(id: string): string | undefined {
    const position = positionInId(id)
    if (position === undefined) return id
    const node = before.find(heading => heading.id === id)?.node
    // In a change of somebody else, positions say nothing.
    const mapped = comesFromSharedDocument(transaction) ? -1 : transaction.mapping.map(position)
    return after.find(heading => heading.node === node || heading.pos === mapped)?.id
  }

  const ids = new Map([...folded].map(id => [id, follow(id)]))
  return {
    folded: new Set([...ids.values()].filter(id => id !== undefined)),
    boundaries: new Map(
      [...boundaries].flatMap(([id, anchorId]) => {
        const now = ids.get(id)
        return now ? [[now, anchorId]] : []
      }),
    ),
  }
}

/** What has to be unfolded, in whole or in part, after a change. */
function unfoldsAfter(
  transactions: readonly Transaction[],
  before: EditorState,
  state: EditorState,
): FoldAction[] {
  const fold = getFoldState(state)!
  const foldBefore = getFoldState(before)!
  const isUndo = transactions.some(each => each.getMeta(ySyncPluginKey)?.isUndoRedoOperation)
  const isOwnChange = isUndo || !transactions.some(comesFromSharedDocument)
  const actions: FoldAction[] = []
  if (fold.hidden !== foldBefore.hidden)
    actions.push(...keepShown({ doc: before.doc, fold: foldBefore }, { doc: state.doc, fold }, isOwnChange))
  if (isUndo) {
    // A person must see what undo does.
    const unchanged = new Set(before.doc.children)
    const hidesChange = ([first, last]: readonly [number, number]) =>
      state.doc.children.slice(first, last + 1).some(block => !unchanged.has(block))
    const ids = [...fold.hidden].filter(([, range]) => hidesChange(range)).map(([id]) => id)
    if (ids.length) actions.push({ type: 'unfold', ids })
  }
  return actions
}

/**
 * Where a caret in a hidden block has to go: on to what follows the section, or back to the end of its heading. Null
 * when it can be seen.
 */
function visibleSelection(state: EditorState, hidden: HiddenRanges, cameFrom: number): Selection | null {
  const { selection, doc } = state
  if (!selection.empty && !(selection instanceof NodeSelection)) return null
  const [id] = idsHiding(doc, hidden, selection.from, selection.to)
  if (id === undefined) return null
  const heading = buildHeadingOutline(doc).find(each => each.id === id)!
  const [, last] = hidden.get(id)!
  const afterSection =
    selection.from > cameFrom && Selection.findFrom(doc.resolve(positionOfBlock(doc, last + 1)), 1)
  return afterSection || TextSelection.create(doc, heading.pos + heading.node.nodeSize - 1)
}
