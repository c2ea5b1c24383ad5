import type { Node } from '@tiptap/pm/model'
import type { EditorState } from '@tiptap/pm/state'
import * as Y from 'yjs'
import { isRecord } from '../../../common/isRecord.ts'
import {
  relativeEndAt,
  relativePositionAt,
  resolveRelativePosition,
} from '../../editing/yjs/relativePositions.ts'

/** A place in a shared document, in the form in which it travels. */
export interface RelativePositionJSON {
  type?: { client: number; clock: number }
  tname?: string
  item?: { client: number; clock: number }
  assoc: number
}

/** What a comment belongs to. Never changed once made; two are equal when they read the same as JSON. */
export interface CommentAnchor {
  from: RelativePositionJSON
  to: RelativePositionJSON
  /** "module" for a comment on one whole block. */
  entry?: string
  /** Its pieces in document order, when there are several or whole blocks among them. */
  parts?: AnchorPart[]
}

export interface AnchorPart {
  from: RelativePositionJSON
  to: RelativePositionJSON
  /** The block that this piece is. */
  card?: AnchorCardRef
}

export interface AnchorCardRef {
  type: string
  id: string
}

/** A piece of the document as it is now, `from` not after `to`. */
export interface ResolvedRange {
  from: number
  to: number
}

/** An editor over a shared document. */
export interface SharedEditor {
  state: EditorState
}

/** Holds a range of the document, whatever others do around it. Null outside a shared document. */
export function createCommentAnchor({ state }: SharedEditor, from: number, to: number): CommentAnchor | null {
  if (![from, to].every(edge => edge >= 0 && edge <= state.doc.content.size)) return null
  const start = relativePositionAt(state, edgeOfContent(state.doc, from, to))
  const end = relativeEndAt(state, edgeOfContent(state.doc, to, from))
  return start && end && { from: toJSON(start), to: toJSON(end) }
}

/** Moves an edge that only touches the end of a line, or its start, on to the next line with something inside the range. */
function edgeOfContent(doc: Node, edge: number, otherEdge: number): number {
  if (!doc.resolve(edge).parent.inlineContent) return edge
  const step = Math.sign(otherEdge - edge)
  for (let position = edge; position !== otherEdge; position += step) {
    const $position = doc.resolve(position)
    const inside = step > 0 ? $position.nodeAfter : $position.nodeBefore
    if (inside?.isAtom) return position
  }
  return edge
}

/** Where both ends are now. An end that is gone is null. */
export function resolveCommentAnchor(
  { state }: SharedEditor,
  anchor: Pick<CommentAnchor, 'from' | 'to'> | null | undefined,
  doc?: Node,
): { from: number | null; to: number | null } | null {
  if (!anchor) return null
  const find = (place: unknown) => {
    const relative = readRelativePosition(place)
    return relative && resolveRelativePosition(state, relative, doc)
  }
  return { from: find(anchor.from), to: find(anchor.to) }
}

export function isValidAnchorRange(
  range: ReturnType<typeof resolveCommentAnchor>,
  { state }: SharedEditor,
  doc = state.doc,
): range is ResolvedRange {
  if (range?.from == null || range.to == null) return false
  return 0 <= range.from && range.from <= range.to && range.to <= doc.content.size
}

/** Tells an anchor from whatever else a host or server may send in its place. */
export function isCommentAnchor(value: unknown): value is CommentAnchor {
  return isRecord(value) && isRelativePosition(value.from) && isRelativePosition(value.to)
}

/** A relative position from another page, which may have sent anything. Yjs throws for what isn't one. */
export function readRelativePosition(value: unknown): Y.RelativePosition | null {
  return isRelativePosition(value) ? Y.createRelativePositionFromJSON(value) : null
}

function isRelativePosition(value: unknown): value is RelativePositionJSON {
  if (!isRecord(value)) return false
  const { item, type, tname } = value
  const names = [item, type].filter(name => name != null)
  return names.every(isName) && (names.length > 0 || typeof tname === 'string')
}

function isName(value: unknown): boolean {
  return (
    isRecord(value) && [value.client, value.clock].every(part => Number.isInteger(part) && Number(part) >= 0)
  )
}

function toJSON(place: Y.RelativePosition): RelativePositionJSON {
  return JSON.parse(JSON.stringify(Y.relativePositionToJSON(place)))
}
