import type { Editor } from '@tiptap/core'
import type { Fragment, Mark } from '@tiptap/pm/model'
import { Selection } from '@tiptap/pm/state'
import { linkTypeOf } from '../../editing/links/linkType.ts'
import { linkTarget } from '../../editing/links/openLink.ts'
import { asOneUndoStep } from '../../editing/yjs/asOneUndoStep.ts'

/**
 * Links what is selected, and puts the caret behind it. With `text`, that text takes its place, or the address when it is blank:
 * only when the user changed the words, because somebody else may have edited them meanwhile. Answers false when the address
 * leads nowhere.
 */
export function applyLink(editor: Editor, address: string, text?: string): boolean {
  const { state, view } = editor
  const target = linkTarget(address)
  if (!target || !editor.isEditable) return false
  // A web address stays as it was written: encoded, nobody could read a Chinese one.
  const written = address.trim().replace(/^(?!https?:\/\/)/i, 'https://')
  const href = linkTarget(written) === target ? written : target
  const link = state.schema.marks.link.create({ href, linkType: linkTypeOf(href) })
  const { empty, ranges } = state.selection
  const from = ranges[0].$from.pos
  const to = ranges[0].$to.pos
  const { tr: transaction } = state
  const words = text?.trim() ? text : empty || text !== undefined ? address.trim() : undefined

  if (words === undefined)
    for (const { $from, $to } of ranges)
      transaction.removeMark($from.pos, $to.pos, link.type).addMark($from.pos, $to.pos, link)
  else {
    const marks = link.addToSet(
      marksIn(state.doc.slice(from, to).content).filter(mark => mark.type !== link.type),
    )
    transaction.replaceWith(from, to, state.schema.text(words, marks))
  }
  transaction
    .setSelection(Selection.near(transaction.doc.resolve(transaction.mapping.map(to)), -1))
    .removeStoredMark(link.type)
    .setMeta('skipLinkExitOnInput', true)
    .setMeta('preventAutolink', true)
  asOneUndoStep(editor, () => view.dispatch(transaction))
  return true
}

function marksIn(content: Fragment): Mark[] {
  const marks: Mark[] = []
  content.descendants(node => {
    for (const mark of node.isText ? node.marks : [])
      if (!marks.some(other => other.type === mark.type)) marks.push(mark)
  })
  return marks
}
