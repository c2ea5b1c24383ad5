import type { Node } from '@tiptap/pm/model'
import type { NodeView } from '@tiptap/pm/view'

/**
 * Keeps a node view to the block that it was made for. ProseMirror offers a view every node of its type, such as a picture
 * that a colleague puts before this one, and what somebody is doing in the view would happen to that block.
 */
export function keepToBlock<View extends NodeView>(view: View, { type, attrs }: Node): View {
  const update = view.update?.bind(view)
  // Editors without components, such as those that only read HTML, draw none.
  if (!update) return view
  let { id } = attrs
  view.update = (next, ...decorations) => {
    if (next.type !== type || (id && next.attrs.id !== id)) return false
    id = next.attrs.id
    return update(next, ...decorations)
  }
  return view
}
