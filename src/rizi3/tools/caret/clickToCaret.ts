import { Extension } from '@tiptap/core'
import type { Node } from '@tiptap/pm/model'
import { Plugin, Selection, TextSelection } from '@tiptap/pm/state'
import type { EditorView } from '@tiptap/pm/view'
import { isGapCursorValid, placeGapCursor } from '../../editing/keyboard/gapCursor.ts'
import { pageSelection } from '../../editing/selection/pageSelection.ts'
import { readCaret } from '../../editing/selection/readCaret.ts'
import { claimTouch, isOnControl } from '../../ui/touch/claimTouch.ts'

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
        handleClick(view, position, event) {
          const isPlain = event.button === 0 && !event.shiftKey && !event.ctrlKey && !event.metaKey
          if (!isPlain) return false
          if (placeCaretBetweenBlocks(view, event.clientX, event.clientY)) return true
          takeUnmovedCaret(view, position)
          return false
        },
      },
      view: view => ({ destroy: listenForTaps(view) }),
    }),
  ],
})

/**
 * The browser's caret stays in the text while somebody uses a database, and `CaretBehindField` moves the selection there. A tap
 * right at that caret moves nothing, so that ProseMirror hears of nothing, and the next letter would stand below the database.
 */
function takeUnmovedCaret(view: EditorView, clicked: number) {
  // Wherever the click has moved the caret, ProseMirror takes it over by itself.
  readCaret(view)
  const { anchorNode, anchorOffset, focusNode, focusOffset } = pageSelection(view) ?? {}
  const isCaret = anchorNode === focusNode && anchorOffset === focusOffset
  if (!focusNode || !isCaret || !view.dom.contains(focusNode)) return
  const { doc, selection, tr: transaction } = view.state
  const $caret = doc.resolve(view.posAtDOM(focusNode, focusOffset!))
  const isInLine = $caret.parent.inlineContent && $caret.sameParent(doc.resolve(clicked))
  if (isInLine && selection.head !== $caret.pos)
    view.dispatch(transaction.setSelection(new TextSelection($caret)))
}

/** Browsers give a finger between two cards to the nearest one, which would open. Returns what ends it. */
function listenForTaps(view: EditorView): () => void {
  const ending = new AbortController()
  const begin = (event: TouchEvent) => {
    const { clientX: x, clientY: y } = event.touches[0]
    // While the page scrolls, a touch stops it.
    const isFree = view.dom.isContentEditable && !view.dom.classList.contains('is-content-scrolling')
    // The handles of a table lie between blocks, too.
    if (!isFree || isOnControl(event, view.dom) || !gapAt(view, x, y)) return
    claimTouch(event, { tap: () => void placeCaretBetweenBlocks(view, x, y), hold() {} })
  }
  // Ahead of the cards.
  view.dom.addEventListener('touchstart', begin, { capture: true, passive: true, signal: ending.signal })
  return () => ending.abort()
}

/**
 * Puts the caret between the blocks at a point, or into the text that stands there beside a card. Answers false where
 * there is a block, or nothing but text around.
 */
export function placeCaretBetweenBlocks(view: EditorView, x: number, y: number): boolean {
  // In the native app, the editor stays editable while the host doesn't grant writing.
  const gap = view.dom.isContentEditable ? gapAt(view, x, y) : null
  if (!gap) return false
  const { place, textSide } = gap
  const { tr: transaction, schema } = view.state
  const $place = transaction.doc.resolve(place)
  const inText = textSide && Selection.findFrom($place, textSide, true)
  if (inText) transaction.setSelection(inText)
  else if (isGapCursorValid($place)) placeGapCursor(transaction, place)
  else if ($place.parent.canReplaceWith($place.index(), $place.index(), schema.nodes.paragraph)) {
    transaction.insert(place, schema.nodes.paragraph.create())
    transaction.setSelection(TextSelection.create(transaction.doc, place + 1))
  } else return false
  view.dispatch(transaction.scrollIntoView())
  view.focus()
  return true
}

interface Gap {
  place: number
  /** Where a card has text on its other side: -1 for text before the gap, 1 after it. Browsers take the text below. */
  textSide: -1 | 0 | 1
}

/** The gap between two blocks at a point, or at an end of their parent, unless there is only text around it. */
function gapAt(view: EditorView, x: number, y: number): Gap | null {
  const { left, right } = view.dom.getBoundingClientRect()
  const found = view.posAtCoords({ left: Math.min(Math.max(x, left + 1), right - 1), top: y })
  if (!found) return null
  const $found = view.state.doc.resolve(found.pos)
  for (let depth = 0; depth <= $found.depth; depth++) {
    const parent = $found.node(depth)
    if (!parent.childCount || parent.inlineContent || isLaidOutInRows(parent)) continue
    const index = Math.min($found.index(depth), parent.childCount - 1)
    const boxAt = (at: number) => {
      const block = parent.maybeChild(at) && view.nodeDOM($found.posAtIndex(at, depth))
      return block instanceof Element ? block.getBoundingClientRect() : null
    }
    const box = boxAt(index)
    if (!box) return null
    if (y >= box.top && y <= box.bottom) continue
    const gap = y < box.top ? index : index + 1
    // For the lower half of a card, `posAtCoords` answers with the position behind it.
    const [above, below] = [boxAt(gap - 1), boxAt(gap)]
    if ((above && y <= above.bottom) || (below && y >= below.top)) return null
    const [before, after] = [parent.maybeChild(gap - 1), parent.maybeChild(gap)]
    const textSide = before && holdsCaret(before) ? -1 : after && holdsCaret(after) ? 1 : 0
    const other = textSide < 0 ? after : before
    if (textSide && (!other || holdsCaret(other))) return null
    return { place: $found.posAtIndex(gap, depth), textSide }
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
