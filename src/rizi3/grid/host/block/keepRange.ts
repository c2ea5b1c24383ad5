import type { Editor } from '@tiptap/core'
import {
  relativeEndAt,
  relativePositionAt,
  resolveRelativePosition,
} from '../../../editing/yjs/relativePositions.ts'

export interface Range {
  from: number
  to: number
}

/**
 * Remembers a range across everybody's edits. Gives it later, or null once anything in it has changed. An empty one stays
 * before what is typed there.
 */
export function keepRange(editor: Editor, { from, to }: Range): () => Range | null {
  const { state } = editor
  const covered = state.doc.slice(from, to)
  const end = relativeEndAt(state, to)
  const start = from === to ? end : relativePositionAt(state, from)
  return () => {
    if (editor.isDestroyed) return null
    const { state: now } = editor
    const range = {
      from: start ? resolveRelativePosition(now, start) : from,
      to: end ? resolveRelativePosition(now, end) : to,
    }
    const isRange = (found: typeof range): found is Range =>
      found.from !== null && found.to !== null && found.from <= found.to && found.to <= now.doc.content.size
    return isRange(range) && now.doc.slice(range.from, range.to).eq(covered) ? range : null
  }
}
