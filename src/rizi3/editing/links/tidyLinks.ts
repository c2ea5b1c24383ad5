/*
 * Walks linked text in the changed ranges, or in the whole document when no change is given, and
 * gathers the corrections in one transaction, which is returned undispatched and may hold no
 * steps.
 */
import type { EditorState, Transaction } from '@tiptap/pm/state'
import type { LocalChange } from '../yjs/repairDocument.ts'
import { linkTypeOf } from './linkType.ts'

/** Keeps links alike: they show no text colour of their own, and say whether they lead to a memo. */
export function tidyLinks({ doc, schema, tr }: EditorState, change?: LocalChange): Transaction {
  const { link, textStyle } = schema.marks
  const places = change?.ranges.map(range => range.newRange) ?? [{ from: 0, to: doc.content.size }]
  for (const { from, to } of places) {
    doc.nodesBetween(from, to, (node, position) => {
      const linked = node.isText && link.isInSet(node.marks)
      if (!linked) return
      // Changing marks moves no text, so positions read from the old document stay right while
      // steps pile up.
      const end = position + node.nodeSize
      const linkType = linkTypeOf(linked.attrs.href)
      if (linked.attrs.linkType !== linkType)
        tr.addMark(position, end, link.create({ ...linked.attrs, linkType }))

      const style = textStyle?.isInSet(node.marks)
      if (!style?.attrs.color) return
      const rest = { ...style.attrs, color: null }
      tr.removeMark(position, end, style)
      // Removing the mark drops all its attributes, so whatever it held besides the colour is put
      // back.
      if (Object.values(rest).some(Boolean)) tr.addMark(position, end, textStyle.create(rest))
    })
  }
  return tr
}
