import type { Editor } from '@tiptap/core'
import { NodeSelection } from '@tiptap/pm/state'
import type * as Y from 'yjs'
import { documentAttachManager } from '../../collab/saving/documentAttachManager.ts'
import { writeOnBehind } from '../../editing/commands/writeOnBehind.ts'
import { getEditorSharedDoc } from '../../editing/yjs/sharedDocument.ts'
import { DEFAULT_ATTRIBUTES, findMeetingCard, type MeetingCardAttributes } from '../block/attributes.ts'
import { isOtherCardRecording } from '../block/meetingCards.ts'
import {
  parseAudioEntries,
  readCardAudioEntries,
  toClientAudioEntries,
  writeCardAudioEntries,
} from '../storage/audioEntries.ts'

/** The block of a card, wherever it stands in the memo, and the memo around it. */
export interface CardBlock {
  /** Empty while the block has none. */
  readonly cardId: string
  readonly document: Y.Doc | undefined
  attributes(): MeetingCardAttributes
  /** Stays out of the undo history: nobody can take a meeting back. Answers whether the block is there. */
  write(attributes: Partial<MeetingCardAttributes>): boolean
  /** Whether somebody has removed it from the memo, which is still open. */
  isDeleted(): boolean
  isEditable(): boolean
  /** Moves the caret behind the block if that is selected: what is pasted next would replace it. */
  deselect(): void
  isOtherCardRecording(): boolean
}

export function cardBlockIn(editor: Editor, cardId: string): CardBlock {
  return {
    cardId,
    document: getEditorSharedDoc(editor),
    attributes: () =>
      (findMeetingCard(editor.state.doc, cardId)?.node.attrs as MeetingCardAttributes | undefined) ??
      DEFAULT_ATTRIBUTES,
    write(attributes) {
      if (editor.isDestroyed) return false
      const card = findMeetingCard(editor.state.doc, cardId)
      if (!card) return false
      const transaction = editor.state.tr.setNodeMarkup(card.pos, undefined, {
        ...card.node.attrs,
        ...attributes,
      })
      editor.view.dispatch(transaction.setMeta('addToHistory', false))
      documentAttachManager.noteEdit()
      return true
    },
    isDeleted: () => !editor.isDestroyed && !findMeetingCard(editor.state.doc, cardId),
    isEditable: () => editor.isEditable,
    deselect() {
      const { doc, selection, tr } = editor.state
      if (selection instanceof NodeSelection && selection.node === findMeetingCard(doc, cardId)?.node)
        editor.view.dispatch(writeOnBehind(tr, selection.to))
    },
    isOtherCardRecording: () => isOtherCardRecording(editor, cardId),
  }
}

/** Adds uploaded recordings to what the card plays. */
export function addRecordings(block: CardBlock, urls: readonly unknown[] | undefined): void {
  const added = toClientAudioEntries(urls)
  if (!added.length) return
  const { cardId, document } = block
  const known =
    readCardAudioEntries(document, cardId) ?? parseAudioEntries(block.attributes().audioFiles) ?? []
  const entries = [...known, ...added]
  block.write({ audioFiles: document ? writeCardAudioEntries(document, cardId, entries) : entries })
  console.log('[AIMeetingNote] 已写入录音地址', entries.length)
}
