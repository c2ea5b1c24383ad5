import type { ResolvedPos, Slice } from '@tiptap/pm/model'
import type { EditorView } from '@tiptap/pm/view'

/**
 * A drop handler that refuses blocks of one type where `isRefused` says so. Whatever holds no such block, and whatever
 * is dropped outside of the document, is left to the editor.
 */
export function createNodeDropGuard(typeName: string, isRefused: (place: ResolvedPos) => boolean) {
  return (view: EditorView, event: DragEvent, slice: Slice): boolean => {
    if (!holdsType(slice, typeName)) return false
    const place = view.posAtCoords({ left: event.clientX, top: event.clientY })
    return place ? isRefused(view.state.doc.resolve(place.pos)) : false
  }
}

function holdsType({ content }: Slice, typeName: string): boolean {
  let isFound = false
  content.descendants(node => {
    isFound ||= node.type.name === typeName
    return !isFound
  })
  return isFound
}
