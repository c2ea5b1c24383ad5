import { AttributePool } from '../changeset/attributePool.ts'
import type { AttributedText } from '../changeset/compose.ts'
import { operationsOver, writeOperations } from '../changeset/operations.ts'
import { checked, identity, unpack } from '../changeset/pack.ts'
import type { PadVo } from './messages.ts'
import { currentText, EMPTY_TEXT, newPad, type PadState } from './padState.ts'

/** The state of a memo that comes fresh from the server. */
export function loadPadContent(padVo: PadVo, id: string): PadState {
  const { headRev, baseRev } = padVo
  const baseAText = withAttributes(padVo.baseAText ?? padVo.atext ?? EMPTY_TEXT)
  const isAtStart = headRev === 0 || baseRev === 0
  return {
    ...newPad(),
    id: padVo.id || id,
    padId: padVo.padId ?? '',
    baseRev: isAtStart ? 0 : (headRev ?? baseRev ?? 0),
    // Some memos arrive with two revisions that don't agree.
    countsRevisions: Boolean(padVo.padId) && (headRev ?? baseRev) === (baseRev ?? headRev),
    baseAText,
    composedChangeset: identity(baseAText.text.length),
    globalApool: new AttributePool(padVo.apool ?? padVo.globalApool),
  }
}

/** Apps leave out what is empty, such as the attributes of plain text. */
function withAttributes({ text, attribs }: Partial<AttributedText>): AttributedText {
  return { text: text ?? '', attribs: attribs || writeOperations(operationsOver('+', text ?? '')) }
}

/** The state of a memo as the page last cached it, with everything that was not saved yet. */
export function restoreMemoFromCache(padVo: PadVo, id: string): PadState {
  const { submittedCs, composedChangeset, uniqueId } = padVo
  const fresh = loadPadContent(padVo, id)
  const sentLength = submittedCs ? unpack(submittedCs).newLength : fresh.baseAText.text.length
  const state: PadState = {
    ...fresh,
    baseRev: padVo.headRev ?? padVo.baseRev ?? 0,
    globalApool: new AttributePool(padVo.globalApool ?? padVo.apool),
    submittedCs: submittedCs ? checked(submittedCs) : undefined,
    composedChangeset: composedChangeset ? checked(composedChangeset) : identity(sentLength),
    // The server knows a change that it already took by its name.
    uniqueId: (submittedCs && uniqueId) || fresh.uniqueId,
  }
  // Throws when the changes don't fit the text.
  currentText(state)
  return state
}
