import type { Command } from '@tiptap/core'
import type { ResolvedPos } from '@tiptap/pm/model'
import { convertListItems } from './convertListItems.ts'
import { isListItem } from './listItemAround.ts'

const TOGGLES = {
  taskList: 'toggleTaskList',
  bulletList: 'toggleBulletList',
  orderedList: 'toggleOrderedList',
} as const

export type ListType = keyof typeof TOGGLES

/**
 * Makes one list of the lines, headings and lists that are selected together, and lines of such a list. Left to Tiptap,
 * headings and lists would come into the items of the lines above them.
 */
export const toggleList =
  (type: ListType): Command =>
  ({ tr, state, commands, chain }) => {
    // A chain sees the memo as it is now. `commands` would write a list as it was before over the lines behind it.
    const toggle = () =>
      (!isInList(tr.selection.$from, type) && chain().command(convertListItems(type)).run()) ||
      chain()[TOGGLES[type]]().run()
    const { $from, $to, from, to } = tr.selection
    const range = $from.blockRange($to)
    if (!range || isListItem(range.parent.type.name) || range.parent.type.isInGroup('list')) return toggle()
    const types = range.parent.children.slice(range.startIndex, range.endIndex).map(block => block.type)
    const { paragraph } = state.schema.nodes
    const isOneList = types.length === 1 && types[0].isInGroup('list')
    if (isOneList || types.every(each => each === paragraph)) return toggle()

    // Only this way do the lines of code get their line breaks.
    tr.setBlockType(from, to, paragraph)
    commands.clearNodes()
    return types.every(each => each.name === type) || toggle()
  }

/** Whether the innermost list around a place is of this type. */
function isInList($place: ResolvedPos, type: ListType): boolean {
  for (let depth = $place.depth; depth > 0; depth--) {
    const { type: found } = $place.node(depth)
    if (found.isInGroup('list')) return found.name === type
  }
  return false
}
