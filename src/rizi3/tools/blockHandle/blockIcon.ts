import type { Node } from '@tiptap/pm/model'
import { type LucideIcon, Square } from 'lucide-react'
import { findAction } from '../../editing/actions.ts'
import { blockType } from '../../editing/blockTypes.ts'

/** The name of the action that inserts such a block. `parent` tells the kind of a list item. */
export function blockKind({ type, attrs }: Node, parent: Node): string | undefined {
  if (type.name === 'heading') return `heading${Math.min(Math.max(Number(attrs.level) || 1, 1), 4)}`
  if (type.name === 'listItem') return parent.type.name
  return blockType(type.name)?.insertedBy
}

export function blockIcon(node: Node, parent: Node): LucideIcon {
  const action = findAction(blockKind(node, parent) ?? '')
  return blockType(node.type.name)?.icon ?? action?.icon ?? Square
}
