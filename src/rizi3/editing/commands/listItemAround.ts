import type { ResolvedPos } from '@tiptap/pm/model'

const LIST_ITEMS: readonly string[] = ['listItem', 'taskItem']

export function isListItem(name: string): boolean {
  return LIST_ITEMS.includes(name)
}

/** The type of the innermost list item that holds the place. */
export function listItemAround($place: ResolvedPos): string | undefined {
  for (let depth = $place.depth; depth > 0; depth--) {
    const { name } = $place.node(depth).type
    if (isListItem(name)) return name
  }
  return undefined
}
