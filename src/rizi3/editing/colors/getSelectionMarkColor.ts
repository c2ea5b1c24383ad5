import type { Editor } from '@tiptap/core'
import type { Mark } from '@tiptap/pm/model'

/** The text colour or highlight of what is selected: null for none, undefined when there are several. */
export function getSelectionMarkColor(
  { state }: Editor,
  markName: 'textStyle' | 'highlight',
): string | null | undefined {
  const type = state.schema.marks[markName]
  const { selection, storedMarks, doc } = state
  const colorIn = (marks: readonly Mark[]): string | null => type?.isInSet(marks)?.attrs.color ?? null
  if (!type) return null
  if (selection.empty) return colorIn(storedMarks ?? selection.$from.marks())

  const colors = new Set<string | null>()
  for (const { $from, $to } of selection.ranges) {
    doc.nodesBetween($from.pos, $to.pos, node => {
      if (node.isText) colors.add(colorIn(node.marks))
    })
  }
  return colors.size > 1 ? undefined : ([...colors][0] ?? null)
}
