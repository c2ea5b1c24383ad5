import type { Editor } from '@tiptap/core'
import { foldedIdsAt } from './foldState.ts'
import { buildHeadingOutline } from './headingOutline.ts'

/** Where to measure what belongs to a position: the position itself, or the heading above it while that hides it. */
export function visiblePosForFolded(editor: Editor | null | undefined, position: number): number {
  if (!editor || editor.isDestroyed) return position
  const [id] = foldedIdsAt(editor.state, position)
  const heading = id && buildHeadingOutline(editor.state.doc).find(each => each.id === id)
  return heading ? heading.pos + 1 : position
}
