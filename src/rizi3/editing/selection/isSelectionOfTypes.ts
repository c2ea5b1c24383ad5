import type { Editor } from '@tiptap/core'
import { AllSelection, NodeSelection, TextSelection } from '@tiptap/pm/state'

/** Whether nothing but blocks of these types is selected. Lists and quotes count by the lines in them. */
export function isSelectionOfTypes(
  editor: Editor | null | undefined,
  types: readonly string[] = [],
): boolean {
  if (!editor || !types.length) return false
  const { doc, selection } = editor.state
  if (selection instanceof NodeSelection) return types.includes(selection.node.type.name)
  if (!(selection instanceof TextSelection || selection instanceof AllSelection)) return false
  let isOfTypes = true
  doc.nodesBetween(selection.from, selection.to, node => {
    if (node.isTextblock && !types.includes(node.type.name)) isOfTypes = false
    return isOfTypes && !node.isTextblock
  })
  return isOfTypes
}
