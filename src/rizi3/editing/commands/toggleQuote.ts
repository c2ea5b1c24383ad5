import type { CommandProps } from '@tiptap/core'
import { type Node, NodeRange } from '@tiptap/pm/model'
import { findWrapping, liftTarget } from '@tiptap/pm/transform'
import { isListItem } from './listItemAround.ts'

/** Quotes the selected blocks, or takes them out of their quotes. No item can begin with a quote: a list is quoted whole. */
export function toggleQuote({ tr, state, dispatch }: CommandProps): boolean {
  const { $from, $to } = tr.selection
  const range = $from.blockRange($to, parent => !belongsToList(parent))
  if (!range) return false
  const quoted = quotedIn(range)
  if (quoted.length) {
    // From the last one up: the places of the others stay as they are.
    if (dispatch) for (const part of quoted.toReversed()) tr.lift(part, liftTarget(part)!)
    return quoted.every(part => liftTarget(part) !== null)
  }
  const quote = findWrapping(range, state.schema.nodes.blockquote)
  if (dispatch && quote) tr.wrap(range, quote)
  return quote !== null
}

/** What a range holds of a quote, or the content of each where it covers quotes and nothing else, as after Ctrl+A. */
function quotedIn(range: NodeRange): NodeRange[] {
  const { parent, startIndex, endIndex, start, $from } = range
  if (isQuote(parent)) return [range]
  const blocks = parent.children.slice(startIndex, endIndex)
  if (!blocks.every(isQuote)) return []
  let position = start
  return blocks.map(({ content, nodeSize }) => {
    const $start = $from.doc.resolve(position + 1)
    position += nodeSize
    return new NodeRange($start, $from.doc.resolve($start.pos + content.size), $start.depth)
  })
}

const isQuote = ({ type }: Node): boolean => type.name === 'blockquote'

function belongsToList({ type }: Node): boolean {
  return type.isInGroup('list') || isListItem(type.name)
}
