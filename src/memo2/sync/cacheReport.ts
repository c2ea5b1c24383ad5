import Delta from 'quill-delta'
import { prepareForWire } from '../changeset/wire.ts'
import { SEARCH_MARK } from '../conversion/embeds.ts'
import type { MemoSync } from './memoSync.ts'
import { hasUnsaved } from './padState.ts'

/**
 * What the app keeps of the open memo, to reopen it with everything that was not saved yet. Only the last report of a page
 * that has ended serves for that: an older one holds as unsaved what has been saved since, and would save it once more.
 */
export function cachedPadVo({ state, options, lastSent }: MemoSync) {
  const { baseRev, padId, submittedCs, composedChangeset, globalApool, baseAText, uniqueId } = state
  const wire = options.manualSave && prepareForWire(composedChangeset, globalApool)
  return {
    ...lastSent,
    // The app may have opened another memo by the time this arrives.
    id: options.id || state.id,
    localId: options.localId,
    baseAText,
    padId,
    baseRev,
    submittedCs,
    composedChangeset,
    fromCache: true,
    version: 2,
    isDraft: hasUnsaved(state),
    uniqueId,
    globalApool,
    userChange: wire ? { type: 'user_change', ...wire, baseRev, padId } : {},
  }
}

const EMBED_WORDS = { customImage: '[Photo]', customVideo: '[Video]', customFile: '[File]' }

/** The memo in one line, for lists of memos. */
export function getMemoSummaryText(contents: Delta): string {
  return withoutSearchMarks(contents)
    .ops.map(({ insert }) => {
      if (typeof insert === 'string') return insert.trim()
      return Object.entries(EMBED_WORDS).find(([name]) => insert && name in insert)?.[1]
    })
    .filter(Boolean)
    .join(' ')
    .replaceAll('\n', ' ')
    .trim()
}

/** Marks cut words into pieces. */
function withoutSearchMarks(contents: Delta): Delta {
  if (!contents.ops.some(op => op.attributes?.[SEARCH_MARK])) return contents
  return contents.compose(new Delta().retain(contents.length(), { [SEARCH_MARK]: null }))
}
