/*
 * Carries the fold state from one transaction to the next. Ids made of positions are renamed
 * first, then the fold actions run on the result, then hidden ranges and foldable headings are
 * computed anew unless the edit left the sections alone, and last the decorations are built for
 * the new document. The old state stays untouched, since all assignments go to a copy.
 */
import type { Node } from '@tiptap/pm/model'
import type { EditorState, Transaction } from '@tiptap/pm/state'
import { comesFromSharedDocument } from '../yjs/repairDocument.ts'
import { showFolds } from './foldDecorations.ts'
import {
  computeHiddenRanges,
  type FoldState,
  type Folds,
  foldActionsOf,
  reduceFoldState,
} from './foldState.ts'
import { buildHeadingOutline, positionInId } from './headingOutline.ts'

export function startFolds(doc: Node, folded: ReadonlySet<string>): FoldState {
  const folds = { folded, boundaries: new Map() }
  const sections = lookAtSections(doc, folds)
  return { ...folds, ...sections, drag: null, decos: showFolds(doc, sections.hidden, sections.foldable) }
}

/** The fold state after a transaction. */
export function followChange(
  transaction: Transaction,
  fold: FoldState,
  { doc: before }: EditorState,
): FoldState {
  const actions = foldActionsOf(transaction)
  const { doc, docChanged } = transaction
  if (!actions.length && !docChanged) return fold

  const followed = docChanged ? followPositionIds(fold, transaction) : fold
  const next = { ...fold, ...actions.reduce<Folds>(reduceFoldState, followed) }
  for (const action of actions) {
    if (action.type === 'beginSectionDrag') next.drag = { headingId: action.id }
    if (action.type === 'endSectionDrag') next.drag = null
  }
  // A foldable heading named by its position, such as h-12, gets another name with any letter
  // typed above it, so the sections are computed anew as long as there is one.
  const isSame = !actions.length && !fold.hasPositionIds && hasSameSections(before, doc)
  if (!isSame) Object.assign(next, lookAtSections(doc, next))
  if (!isSame || docChanged) next.decos = showFolds(doc, next.hidden, next.foldable)
  return next
}

function lookAtSections(doc: Node, folds: Folds): Pick<FoldState, 'hidden' | 'foldable' | 'hasPositionIds'> {
  const outline = buildHeadingOutline(doc)
  const foldable = new Set(outline.filter(heading => heading.foldable).map(heading => heading.id))
  return {
    hidden: computeHiddenRanges(doc, folds, outline),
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
  // The minus sign makes the first letter in an empty heading of level 2 count as a change, from
  // -2 to 2, because only with text can it be folded.
  return content.size ? attrs.level : -attrs.level
}

/** An id that was made of a position changes with it. */
function followPositionIds({ folded, boundaries }: Folds, transaction: Transaction): Folds {
  // With nothing to rename, the same set goes back: the plugin's view stores the folds whenever it
  // meets another set object.
  if (![...folded].some(id => positionInId(id) !== undefined)) return { folded, boundaries }
  const before = buildHeadingOutline(transaction.before)
  const after = buildHeadingOutline(transaction.doc)

  function follow(id: string): string | undefined {
    const position = positionInId(id)
    if (position === undefined) return id
    const node = before.find(heading => heading.id === id)?.node
    // In a change of somebody else, positions say nothing.
    const mapped = comesFromSharedDocument(transaction) ? -1 : transaction.mapping.map(position)
    // The node finds a heading that was moved unchanged within the transaction, the mapped
    // position one whose text was edited. A paragraph of size 2 put in at the top turns h-3 into
    // h-5. Without a match the fold is dropped, and its boundary too.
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
