import type { Editor } from '@tiptap/core'
import type { Node, ResolvedPos } from '@tiptap/pm/model'
import type { Selection } from '@tiptap/pm/state'
import { create } from 'zustand'
import { insertChip } from '../../editing/chips.ts'
import { asOneUndoStep } from '../../editing/yjs/asOneUndoStep.ts'
import { isCrossOrgDocument } from '../../shell/config/modes.ts'
import { Platform } from '../../shell/platform.ts'
import type { Contact } from '../../shell/services/contacts.ts'
import { notifyMentionedUser } from '../../shell/services/mentions.ts'
import { createTypedMenu, type TypedText } from '../typedMenu/typedMenu.ts'
import { rankMentionCandidates } from './mentionSearch.ts'
import { getSpelledContacts } from './spelledContacts.ts'

/** Whether people who are mentioned hear of it. The list of people shows it and lets the user change it. */
export const useMentionNotice = create<{ notifyEnabled: boolean }>()(() => ({ notifyEnabled: true }))

export const mentionMenu = createTypedMenu<Contact>({
  name: 'mentionSuggestion',
  find: findMentionText,
  itemsFor: (_editor, query) => rankMentionCandidates(query, getSpelledContacts()),
  run(editor, { id, name, label, avatar }, range) {
    const { mention } = editor.schema.nodes
    const isInserted = asOneUndoStep(editor, () =>
      editor
        .chain()
        .focus()
        .command(({ tr }) => insertChip(tr, mention.create({ id, label: name || label, avatar }), range))
        .run(),
    )
    if (isInserted) notifyMentionedUser(id, useMentionNotice.getState().notifyEnabled, mentionContext(editor))
  },
  idOf: ({ id }) => id,
  // The native app has a list of its own. People of another organisation can't be mentioned.
  isOff: () => Platform.isApp() || isCrossOrgDocument(),
})

/** The context of the editor, as its mention extension was configured. */
export function mentionContext(editor: Editor): string {
  return editor.extensionManager.extensions.find(({ name }) => name === 'mention')?.options.context
}

/**
 * Whether an "@" typed here would belong to a mail address. Chinese and Japanese text has no blanks before a mention.
 */
export function isInAddress({ parent, parentOffset }: ResolvedPos): boolean {
  return parent.isTextblock && IN_ADDRESS.test(textBefore(parent, parentOffset))
}

const IN_ADDRESS = /[\p{Script=Latin}\p{Script=Cyrillic}\p{Script=Greek}\p{N}._%+-]$/u

function textBefore(parent: Node, offset: number): string {
  return parent.textBetween(0, offset, undefined, '\ufffc')
}

/** The "@" and the name behind it, up to the caret. */
export function findMentionText({ $from, empty }: Selection, isComposing = false): TypedText | null {
  const { parent, parentOffset, pos } = $from
  if (!empty || !parent.isTextblock || parent.type.spec.code) return null
  if ($from.marks().some(mark => mark.type.spec.code)) return null
  const text = textBefore(parent, parentOffset)
  const at = text.lastIndexOf('@')
  const query = text.slice(at + 1)
  if (at < 0 || (!isComposing && /\s/.test(query)) || IN_ADDRESS.test(text.slice(0, at))) return null
  return { range: { from: pos - query.length - 1, to: pos }, query }
}
