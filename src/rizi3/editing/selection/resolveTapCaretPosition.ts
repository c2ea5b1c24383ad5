import type { Editor } from '@tiptap/core'
import { Selection } from '@tiptap/pm/state'

/**
 * Where the caret belongs after a touch, given in the page's coordinates; without `left`, somewhere on that line. Null
 * for a touch on a card or picture.
 */
export function resolveTapCaretPosition({ view, state }: Editor, top: number, left?: number): number | null {
  const { doc } = state
  const box = view.dom.getBoundingClientRect()
  const x = left !== undefined && Number.isFinite(left) ? left : (box.left + box.right) / 2
  const inside = Math.min(Math.max(x, box.left + 1), box.right - 1)
  const touched = view.posAtCoords({ left: inside, top })
  if (!touched) return Selection[top < box.top ? 'atStart' : 'atEnd'](doc).head

  const $place = doc.resolve(touched.pos)
  if ($place.parent.inlineContent) return touched.pos
  if (touched.inside >= 0 && doc.nodeAt(touched.inside)?.isAtom) return null
  const near = [-1, 1].flatMap(direction => Selection.findFrom($place, direction, true)?.head ?? [])
  near.sort((one, other) => Math.abs(one - touched.pos) - Math.abs(other - touched.pos))
  return near[0] ?? null
}
