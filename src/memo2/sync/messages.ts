import type { PoolData } from '../changeset/attributePool.ts'
import type { AttributedText } from '../changeset/compose.ts'

/** A change as it goes to the server. */
export interface UserChange {
  type: 'user_change'
  changeset: string
  apool: PoolData
  baseRev: number
  padId: string
  uniqueId?: string
  /** Set when the same change was sent before. */
  retry?: boolean
}

/** What the page saves. The app adds its own fields. */
export interface SaveRequest {
  userChange: UserChange
  upgradeMemo: boolean
}

/** The server's answer to a save. */
export interface SaveAnswer {
  id?: string
  padId?: string
}

/** What the server says to the pages of a memo: a change of somebody, or else that it took this page's own. */
export interface ServerMessage {
  padId?: string
  newRev: number
  uniqueId?: string
  changeset?: string
  apool?: PoolData
}

/** How the app names a memo. One that was never saved has only its `localId`. */
export interface MemoNames {
  id?: string
  localId?: string
}

/** Whether the names belong to two memos. An empty one says nothing. */
export function areOtherMemos(one: MemoNames, other: MemoNames): boolean {
  const known = (['id', 'localId'] as const).filter(name => one[name] && other[name])
  return known.length > 0 && known.every(name => one[name] !== other[name])
}

/** A memo as the server or the app's cache hands it to the page. */
export interface PadVo extends MemoNames {
  padId?: string
  headRev?: number
  baseRev?: number
  atext?: AttributedText
  baseAText?: AttributedText
  apool?: PoolData
  globalApool?: PoolData
  version?: number | string
  /** An older version, to compare with. */
  oldAtext?: AttributedText
  oldApool?: PoolData

  /** The rest is there when the page itself cached the memo. */
  fromCache?: boolean
  submittedCs?: string | null
  composedChangeset?: string
  uniqueId?: string
}
