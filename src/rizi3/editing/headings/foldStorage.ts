import { ExpiringLocalStorage } from '../../../common/expiringStorage.ts'
import { positionInId } from './headingOutline.ts'

const KEY = 'richkitFoldedHeadings'

/** The device remembers the folds of so many memos. */
const MEMOS = 200

export function loadFolded(memo: string): ReadonlySet<string> {
  return new Set(readAll().find(([name]) => name === memo)?.[1])
}

export function saveFolded(memo: string, folded: ReadonlySet<string>) {
  const others = readAll().filter(([name]) => name !== memo)
  // An id made of a position may name another heading by the next time.
  const ids = [...folded].filter(id => positionInId(id) === undefined)
  const all = ids.length ? [...others, [memo, ids]] : others
  ExpiringLocalStorage.setItem(KEY, JSON.stringify(all.slice(-MEMOS)))
}

/** Each memo with its folded headings, the memo that was folded in last at the end. */
function readAll(): [memo: string, ids: string[]][] {
  try {
    const stored: unknown = JSON.parse(ExpiringLocalStorage.getItem(KEY) ?? '[]')
    return Array.isArray(stored) ? stored.filter(entry => Array.isArray(entry?.[1])) : []
  } catch {
    return []
  }
}
