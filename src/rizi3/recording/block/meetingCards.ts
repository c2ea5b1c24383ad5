import type { Editor } from '@tiptap/core'
import type { Node, ResolvedPos } from '@tiptap/pm/model'
import type { Selection } from '@tiptap/pm/state'
import { revealFoldedPos } from '../../editing/headings/revealFoldedPos.ts'
import { getEditorSharedDoc } from '../../editing/yjs/sharedDocument.ts'
import { isAiAvailable, isFeatureEnabled } from '../../shell/config/features.ts'
import { isUnderWay } from '../status.ts'
import { cardIdOf, findMeetingCard, isMeetingCard } from './attributes.ts'
import { isCardInterrupted } from './liveness.ts'

/** Whether the place lies in a table cell or a column, which hold no meeting cards. */
export function isInsideCellOrColumn(place: ResolvedPos): boolean {
  for (let depth = place.depth; depth > 0; depth--) {
    const { type } = place.node(depth)
    if (['cell', 'header_cell'].includes(type.spec.tableRole) || type.name === 'column') return true
  }
  return false
}

/** Whether a new meeting card may stand at the selection. */
export function canInsertAIMeeting(
  editor: Editor | null | undefined,
  selection: Selection | undefined = editor?.state.selection,
): boolean {
  if (!editor?.isEditable || !('aiMeetingNote' in editor.schema.nodes)) return false
  if (!isAiAvailable() || !isFeatureEnabled('enableAiMeeting')) return false
  return !isInsideCellOrColumn(selection!.$to) && !isOtherCardRecording(editor, '')
}

/** Whether another card of the memo is being recorded. One that has lost its recorder for good stands in nobody's way. */
export function isOtherCardRecording(editor: Editor, cardId: string): boolean {
  const document = getEditorSharedDoc(editor)
  let isFound = false
  editor.state.doc.descendants(node => {
    if (isFound) return false
    if (!isCardRecording(node)) return !node.isTextblock
    const other = cardIdOf(node)
    if (other && other !== cardId) isFound = !document || !isCardInterrupted(document, other)
    return false
  })
  return isFound
}

function isCardRecording(node: Node | null | undefined): boolean {
  return isMeetingCard(node) && isUnderWay(node!.attrs.recordingStatus)
}

export function hasMeetingCard(editor: Editor, cardId: string): boolean {
  return findMeetingCard(editor.state.doc, cardId) !== null
}

export function scrollToMeetingCard(editor: Editor, cardId: string): void {
  const card = cardId ? findMeetingCard(editor.state.doc, cardId) : null
  if (!card) return
  revealFoldedPos(editor, card.pos)
  const element = editor.view.nodeDOM(card.pos)
  if (element instanceof HTMLElement) element.scrollIntoView({ block: 'center' })
}
