import { Extension } from '@tiptap/core'
import type { Node } from '@tiptap/pm/model'
import { Plugin, TextSelection } from '@tiptap/pm/state'
import type { EditorView } from '@tiptap/pm/view'
import { isGapCursorValid, placeGapCursor } from '../../editing/keyboard/gapCursor.ts'

/**
 * A click or tap between two cards, or above or below all of them, goes on writing there. ProseMirror calls
 * `handleClick` only for clean clicks, so drags, scrolling and cell selections go their own way.
 */
export const ClickToCaret = Extension.create({
  name: 'clickToCaret',
  // Ahead of Tiptap's gap cursor, which knows only some of these places.
  priority: 200,
  addProseMirrorPlugins: () => [
    new Plugin({
      props: {
        handleClick(view, _position, event) {
          const isPlain = event.button === 0 && !event.shiftKey && !event.ctrlKey && !event.metaKey
          return isPlain && placeCaretBetweenBlocks(view, event.clientX, event.clientY)
        },
      },
    }),
  ],
})

/** Puts the caret between the blocks at a point. Answers false where there is a block, or a line that takes the caret. */
export function placeCaretBetweenBlocks(view: EditorView, x: number, y: number): boolean {
  // In the native app, the editor stays editable while the host doesn't grant writing.
  const place = view.dom.isContentEditable ? gapAt(view, x, y) : null
  if (place === null) return false
  const { tr: transaction, schema } = view.state
  const $place = transaction.doc.resolve(place)
  if (isGapCursorValid($place)) placeGapCursor(transaction, place)
  else if ($place.parent.canReplaceWith($place.index(), $place.index(), schema.nodes.paragraph)) {
    transaction.insert(place, schema.nodes.paragraph.create())
    transaction.setSelection(TextSelection.create(transaction.doc, place + 1))
  } else return false
  view.dispatch(transaction.scrollIntoView())
  view.focus()
  return true
}

/** The position between two blocks at a point, or at an end of their parent, unless a line of text stands there. */
function gapAt(view: EditorView, x: number, y: number): number | null {
  const { left, right } = view.dom.getBoundingClientRect()
  const found = view.posAtCoords({ left: Math.min(Math.max(x, left + 1), right - 1), top: y })
  if (!found) return null
  const $found = view.state.doc.resolve(found.pos)
  for (let depth = 0; depth <= $found.depth; depth++) {
    const parent = $found.node(depth)
    if (!parent.childCount || parent.inlineContent || isLaidOutInRows(parent)) continue
    const index = Math.min($found.index(depth), parent.childCount - 1)
    const start = $found.posAtIndex(index, depth)
    const block = view.nodeDOM(start)
    if (!(block instanceof Element)) return null
    const box = block.getBoundingClientRect()
    const gap = y < box.top ? index : y > box.bottom ? index + 1 : null
    if (gap === null) continue
    const isBesideText = [parent.maybeChild(gap - 1), parent.maybeChild(gap)].some(
      each => each && holdsCaret(each),
    )
    return isBesideText ? null : $found.posAtIndex(gap, depth)
  }
  return null
}

/** Lines of text and lists: a click beside them finds its way by itself. */
function holdsCaret(block: Node): boolean {
  return block.isTextblock || block.type.isInGroup('list') || block.type.name === 'blockquote'
}

/** Cells and columns stand side by side: above or below one of them is not between two. */
function isLaidOutInRows({ type }: Node): boolean {
  return ['table', 'row'].includes(type.spec.tableRole) || type.name === 'columns' || type.isInGroup('list')
}
