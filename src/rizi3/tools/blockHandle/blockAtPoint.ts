import type { Node } from '@tiptap/pm/model'
import type { EditorView } from '@tiptap/pm/view'
import { isListItem } from '../../editing/commands/listItemAround.ts'

export interface FoundBlock {
  position: number
  node: Node
}

/**
 * The block beside a point of the page, which may lie in the margin: the innermost item of a list, the block inside a
 * column, a table or quote as a whole.
 */
export function blockAtPoint(view: EditorView, x: number, y: number): FoundBlock | null {
  const { left, right } = view.dom.getBoundingClientRect()
  const inside = Math.min(Math.max(x, left + 1), right - 1)
  const column = view.root.elementFromPoint(inside, y)?.closest('[data-type="column"]') ?? view.dom
  const [beside, atEnd] = [inside, column.getBoundingClientRect().right - 1].map(left => {
    const found = view.posAtCoords({ left, top: y })
    return found && blockToHandle(view.state.doc, found.inside >= 0 ? found.inside : found.pos)
  })
  if (!beside || !atEnd) return beside ?? atEnd
  // Left of a list's items there is only the list, or the item that it is in: the end of the line tells which item it is.
  const isAround = beside.position < atEnd.position && atEnd.position < beside.position + beside.node.nodeSize
  return isAround ? atEnd : beside
}

/** The block that has a handle, for the position before a node anywhere in it. */
export function blockToHandle(doc: Node, position: number): FoundBlock | null {
  const $position = doc.resolve(position)
  const path: FoundBlock[] = []
  for (let depth = 1; depth <= $position.depth; depth++)
    path.push({ node: $position.node(depth), position: $position.before(depth) })
  const innermost = $position.nodeAfter
  if (innermost?.isBlock) path.push({ node: innermost, position })

  const at = path.findIndex((block, index) => !isEntered(block.node, path[index + 1]?.node))
  if (at < 0) return null
  // The only item of a list stands for the whole list: without it, an empty item would stay behind.
  const list = path[at - 1]
  return isListItem(path[at].node.type.name) && list?.node.childCount === 1 ? list : path[at]
}

/** Whether what is inside has the handle, and not the node itself. */
function isEntered({ type }: Node, inner: Node | undefined): boolean {
  if (isListItem(type.name)) return inner?.type.isInGroup('list') ?? false
  return type.isInGroup('list') || type.name === 'columns' || type.name === 'column'
}
