import type { Node } from '@tiptap/pm/model'
import { Decoration, type DecorationSet } from '@tiptap/pm/view'
import { createFoldControl } from './foldControl.ts'
import type { HiddenRanges } from './foldState.ts'
import { buildHeadingOutline } from './headingOutline.ts'

/**
 * Hides the blocks of folded sections and gives each heading that can be folded its control. Only what differs from
 * the given decorations is made anew: building them all would cost more than any edit.
 */
export function showFolds(present: DecorationSet, doc: Node, hidden: HiddenRanges): DecorationSet {
  const wanted = new Map<number, Decoration>()
  const ranges = [...hidden.values()]
  const isHidden = (index: number) => ranges.some(([first, last]) => first <= index && index <= last)
  doc.forEach((block, from, index) => {
    if (isHidden(index)) wanted.set(from, hide(from, from + block.nodeSize))
  })
  for (const { id, index, pos, node, foldable } of buildHeadingOutline(doc)) {
    const end = pos + node.nodeSize - 1
    if (foldable && !isHidden(index)) wanted.set(end, control(end, hidden.has(id)))
  }

  const stale = present.find().filter(({ from, spec }) => {
    if (wanted.get(from)?.spec.key !== spec.key) return true
    wanted.delete(from)
    return false
  })
  return present.remove(stale).add(doc, [...wanted.values()])
}

function hide(from: number, to: number): Decoration {
  return Decoration.node(from, to, { class: 'richkit-folded' }, { key: 'hidden', foldHidden: true })
}

function control(position: number, isFolded: boolean): Decoration {
  return Decoration.widget(position, (view, place) => createFoldControl(view, place, isFolded), {
    key: isFolded ? 'folded' : 'open',
    side: 1,
    // The view would make it uneditable.
    raw: true,
    marks: [],
    ignoreSelection: true,
    stopEvent: () => true,
    foldWidget: true,
  })
}
