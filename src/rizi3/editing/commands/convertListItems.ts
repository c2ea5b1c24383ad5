import type { CommandProps } from '@tiptap/core'
import type { Node, ResolvedPos } from '@tiptap/pm/model'
import { TextSelection } from '@tiptap/pm/state'

interface Range {
  from: number
  to: number
}

/**
 * Turns the selected items of lists into another kind of list, and leaves the other items as they are. Answers false
 * where no list is selected, or only such lists.
 */
export const convertListItems =
  (listType: string) =>
  ({ tr, state, dispatch }: CommandProps): boolean => {
    const { selection, doc } = tr
    const lists: { node: Node; position: number }[] = []
    doc.nodesBetween(selection.from, selection.to, (node, position) => {
      if (node.type.isInGroup('list')) lists.push({ node, position })
      return !node.type.isInGroup('list')
    })
    const wanted = state.schema.nodes[listType]
    const rebuilt = lists.map(({ node, position }) => rebuildList(node, position, selection, wanted.name))
    if (!rebuilt.some((parts, index) => parts.length !== 1 || !parts[0].eq(lists[index].node))) return false
    if (!dispatch) return true

    const edges = [selection.$anchor, selection.$head].map(placeInText)
    for (const [index, { node, position }] of [...lists.entries()].reverse())
      tr.replaceWith(position, position + node.nodeSize, rebuilt[index])
    const [anchor, head] = edges.map(edge => findPlaceInText(tr.doc, edge))
    if (anchor !== null && head !== null) tr.setSelection(TextSelection.create(tr.doc, anchor, head))
    return true
  }

/** The lists that a list becomes: one after the other, each with items of one kind. */
function rebuildList(list: Node, position: number, selected: Range, listType: string): Node[] {
  const { schema } = list.type
  const lists: Node[] = []
  list.forEach((item, offset) => {
    const start = position + 1 + offset
    const content = item.children.flatMap((child, index) => {
      const childStart =
        start + 1 + item.children.slice(0, index).reduce((size, { nodeSize }) => size + nodeSize, 0)
      return child.type.isInGroup('list') ? rebuildList(child, childStart, selected, listType) : [child]
    })
    const firstEnd = start + 1 + (item.firstChild?.nodeSize ?? 0)
    const isSelected = start + 1 <= selected.to && selected.from <= firstEnd
    const type = isSelected ? schema.nodes[listType] : list.type
    const itemType = schema.nodes[type.name === 'taskList' ? 'taskItem' : 'listItem']
    const { id, checked = false } = item.attrs
    const attributes = itemType.name === 'taskItem' ? { id, checked } : { id }
    const next = itemType.create(itemType === item.type ? item.attrs : attributes, content)
    const last = lists.at(-1)
    if (last?.type === type) lists[lists.length - 1] = last.copy(last.content.addToEnd(next))
    else lists.push(type.create(type === list.type ? list.attrs : null, next))
  })
  return lists
}

/** A place by the number of its line and its offset there: rebuilding lists changes neither. */
function placeInText($place: ResolvedPos): { line: number; offset: number } {
  let line = 0
  $place.doc.nodesBetween(0, $place.pos, node => {
    if (node.isTextblock) line++
    return !node.isTextblock
  })
  return { line, offset: $place.parentOffset }
}

function findPlaceInText(doc: Node, { line, offset }: ReturnType<typeof placeInText>): number | null {
  let count = 0
  let found: number | null = null
  doc.descendants((node, position) => {
    if (node.isTextblock && ++count === line) found = position + 1 + offset
    return found === null && !node.isTextblock
  })
  return found
}
