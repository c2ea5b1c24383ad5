import {
  rebuildAnchorFromParts,
  resolveAnchorRanges,
  splitAnchorIntoParts,
} from '../../collab/anchors/anchorParts.ts'
import {
  type AnchorPart,
  type CommentAnchor,
  createCommentAnchor,
  type SharedEditor,
} from '../../collab/anchors/commentAnchor.ts'

/** The same anchor with relative positions at characters that exist now. Parts that don't resolve stay as they are. */
export function refreshAnchorPositions(editor: SharedEditor, anchor: CommentAnchor): CommentAnchor {
  if (anchor.parts) {
    const parts = anchor.parts.flatMap(part => {
      const ranges = resolveAnchorRanges(editor, { ...part, parts: [part] })
      return ranges.length
        ? ranges.map(({ from, to }) => createAnchorPart(editor, from, to, part) ?? part)
        : part
    })
    return rebuildAnchorFromParts(editor, anchor, parts)
  }
  const [range] = resolveAnchorRanges(editor, anchor)
  const fresh = range && createCommentAnchor(editor, range.from, range.to)
  return fresh ? splitAnchorIntoParts(editor, { ...anchor, ...fresh }, range.from, range.to) : { ...anchor }
}

/** A new part over a range in place of an old one: the whole block there, when the old one was a card. */
export function createAnchorPart(
  editor: SharedEditor,
  from: number,
  to: number,
  old: AnchorPart,
): AnchorPart | null {
  const part = createCommentAnchor(editor, from, to)
  if (!part || !old.card) return part
  // A code block is the only card with text in it, and the range may be that text.
  const $from = editor.state.doc.resolve(from)
  const block = $from.parent.type.spec.code ? { from: $from.before(), to: $from.after() } : { from, to }
  return splitAnchorIntoParts(editor, part, block.from, block.to, { moduleEntry: true }).parts?.[0] ?? null
}
