import type { Node } from '@tiptap/pm/model'
import type { EditorState } from '@tiptap/pm/state'
import {
  absolutePositionToRelativePosition,
  relativePositionToAbsolutePosition,
  ySyncPluginKey,
} from '@tiptap/y-tiptap'
import type { RelativePosition } from 'yjs'

/**
 * Remembers a place in a shared document. A plain position, mapped through the editor's transactions, is lost as soon
 * as somebody else types in the same block: their change arrives as a replacement of whole blocks.
 */
export function keepPlace(state: EditorState, position: number): RelativePosition | null {
  const binding = ySyncPluginKey.getState(state)?.binding
  return binding ? absolutePositionToRelativePosition(position, binding.type, binding.mapping) : null
}

/** Where a remembered place is now; null when it is gone. */
export function findPlace(state: EditorState, place: RelativePosition): number | null {
  const binding = ySyncPluginKey.getState(state)?.binding
  return binding
    ? relativePositionToAbsolutePosition(binding.doc, binding.type, place, binding.mapping)
    : null
}

/** Where the block with this id is now, whatever others did around it; null when it is gone. */
export function findBlock(doc: Node, id: string): { position: number; node: Node } | null {
  let found: { position: number; node: Node } | null = null
  doc.descendants((node, position) => {
    if (!found && node.attrs.id === id) found = { position, node }
    return !found && !node.isTextblock
  })
  return found
}
