import type { CommandProps } from '@tiptap/core'
import type { Node } from '@tiptap/pm/model'
import { findWrapping, liftTarget } from '@tiptap/pm/transform'
import { isListItem } from './listItemAround.ts'

/** Quotes the selected blocks, or takes them out of their quote. No item can begin with a quote: a list is quoted whole. */
export function toggleQuote({ tr, state, dispatch, commands }: CommandProps): boolean {
  const { blockquote } = state.schema.nodes
  const { $from, $to } = tr.selection
  const inner = $from.blockRange($to)
  // In a cell of a quoted table, `toggleBlockquote` tries to lift out of that quote, and fails.
  if (!inner || !belongsToList(inner.parent)) return commands.toggleBlockquote() || commands.setBlockquote()

  const list = $from.blockRange($to, parent => !belongsToList(parent))!
  if (list.parent.type === blockquote) {
    const depth = liftTarget(list)
    if (dispatch && depth !== null) tr.lift(list, depth)
    return depth !== null
  }
  const quote = findWrapping(list, blockquote)
  if (dispatch && quote) tr.wrap(list, quote)
  return quote !== null
}

function belongsToList({ type }: Node): boolean {
  return type.isInGroup('list') || isListItem(type.name)
}
