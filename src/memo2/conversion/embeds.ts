/** Everything in a memo that is not text. In a changeset each is one "*" with an attribute of this name. */
export const MemoBlotName = [
  'customImage',
  'customVideo',
  'customFile',
  'customAudio',
  'memo-blot',
  'embedded-editor',
  'unsupported-blot',
  'divider-blot',
] as const

export type MemoBlotName = (typeof MemoBlotName)[number]

export function isMemoBlotName(name: string): name is MemoBlotName {
  return (MemoBlotName as readonly string[]).includes(name)
}

/** The format of search marks. They live in the page only. */
export const SEARCH_MARK = 'search-highlight'
