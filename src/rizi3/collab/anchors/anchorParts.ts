import type { Node } from '@tiptap/pm/model'
import { getCardId } from '../../editing/blockTypes.ts'
import {
  type AnchorCardRef,
  type AnchorPart,
  type CommentAnchor,
  createCommentAnchor,
  isValidAnchorRange,
  type ResolvedRange,
  resolveCommentAnchor,
  type SharedEditor,
} from './commentAnchor.ts'

/** Whether a comment can hold the node whole, by what it is and not by the text in it. */
export function isModuleEntryNode(node: Node): boolean {
  return isAtomicBlock(node) || node.type.name === 'codeBlock' || isFormula(node.type.name)
}

/**
 * Divides an anchor at the whole blocks between the two positions, so that each is held by its id. Without any, the
 * anchor stays as it is.
 */
export function splitAnchorIntoParts(
  editor: SharedEditor,
  anchor: CommentAnchor,
  from: number,
  to: number,
  { moduleEntry = false } = {},
): CommentAnchor {
  const isCard = moduleEntry ? isModuleEntryNode : isAtomicBlock
  const cards: (ResolvedRange & { card: AnchorCardRef })[] = []
  editor.state.doc.nodesBetween(from, to, (node, position) => {
    if (!isCard(node)) return true
    const end = position + node.nodeSize
    const id = getCardId(node)
    if (id && from <= position && end <= to)
      cards.push({ from: position, to: end, card: { type: node.type.name, id } })
    return false
  })
  if (!cards.length) return anchor

  const parts: (AnchorPart | null)[] = []
  let cursor = from
  for (const { card, ...range } of cards) {
    if (cursor < range.from) parts.push(createCommentAnchor(editor, cursor, range.from))
    parts.push(cardPart(editor, range, card))
    cursor = range.to
  }
  if (cursor < to) parts.push(createCommentAnchor(editor, cursor, to))
  return { ...anchor, parts: parts.filter(part => part !== null) }
}

/** Both ends hang on the block's own element, so that the part spans exactly the block. A formula stands inside text. */
function cardPart(editor: SharedEditor, { from, to }: ResolvedRange, card: AnchorCardRef): AnchorPart | null {
  const range = createCommentAnchor(editor, from, to)
  if (!range || isFormula(card.type)) return range && { ...range, card }
  return { from: range.from, to: { ...range.from, assoc: -1 }, card }
}

/** What the anchor covers now, in document order; nothing when all of it is gone. */
export function resolveAnchorRanges(
  editor: SharedEditor,
  anchor: CommentAnchor | AnchorPart | null | undefined,
  doc = editor.state.doc,
): ResolvedRange[] {
  if (!anchor) return []
  const parts = 'parts' in anchor ? anchor.parts : undefined
  const ranges = (parts ?? [anchor]).flatMap(part => {
    const range = resolveCommentAnchor(editor, part, doc)
    if (!isValidAnchorRange(range, editor, doc)) return []
    if ('card' in part && part.card) return cardRange(doc, range, part.card) ?? []
    return parts ? cutAtBlocks(doc, range) : range
  })
  return ranges.sort((one, other) => one.from - other.from || one.to - other.to)
}

function cardRange(
  doc: Node,
  { from, to }: ResolvedRange,
  { type, id }: AnchorCardRef,
): ResolvedRange | null {
  const node = doc.nodeAt(from)
  if (!node || !isModuleEntryNode(node) || node.type.name !== type || getCardId(node) !== id) return null
  const end = from + node.nodeSize
  return end === to || type === 'codeBlock' || isFormula(type) ? { from, to: end } : null
}

/** Text without the whole blocks that somebody has put into it since. */
function cutAtBlocks(doc: Node, { from, to }: ResolvedRange): ResolvedRange[] {
  const stretches: ResolvedRange[] = []
  let cursor = from
  doc.nodesBetween(from, to, (node, position) => {
    if (!isAtomicBlock(node)) return true
    stretches.push({ from: cursor, to: position })
    cursor = position + node.nodeSize
    return false
  })
  stretches.push({ from: cursor, to })
  return stretches.filter(stretch => stretch.from < stretch.to)
}

/** The anchor over other pieces. Without any, it stands at the position where they would be. */
export function rebuildAnchorFromParts(
  editor: SharedEditor,
  anchor: CommentAnchor,
  parts: AnchorPart[],
  hint = 0,
): CommentAnchor {
  const place = parts.length ? null : createCommentAnchor(editor, hint, hint)
  const { from } = parts[0] ?? place ?? anchor
  const { to } = parts.at(-1) ?? place ?? anchor
  return { ...anchor, from, to, parts }
}

function isAtomicBlock(node: Node): boolean {
  return node.isBlock && node.isAtom
}

function isFormula(type: string): boolean {
  return type === 'katex'
}
