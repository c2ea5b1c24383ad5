import type { Fragment } from '@tiptap/pm/model'

/** Whether the content has a block of this type, at any depth. */
export function holdsBlock(content: Fragment, type: string): boolean {
  let found = false
  content.descendants(node => {
    found ||= node.type.name === type
    return !found && !node.isTextblock
  })
  return found
}
