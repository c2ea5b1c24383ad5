import { randomId } from '../../../common/randomId.ts'

const KEY = 'orvik-memo-guest'
const PREFIX = 'guest:'

let guestId: Promise<string> | undefined

/** The identity under which this browser reads public memos. */
export function getGuestId(): Promise<string> {
  guestId ??= underLock(readOrMake)
  return guestId
}

function readOrMake(): string {
  const stored = read()
  if (stored?.startsWith(PREFIX) && stored.length > PREFIX.length) return stored
  const made = PREFIX + randomId()
  try {
    localStorage.setItem(KEY, made)
  } catch {
    // Then it lasts as long as the page.
  }
  return made
}

function read(): string | null {
  try {
    return localStorage.getItem(KEY)
  } catch {
    return null
  }
}

/** Two pages that start together must not make two identities. */
async function underLock(step: () => string): Promise<string> {
  if (!navigator.locks) return step()
  try {
    return await navigator.locks.request(KEY, step)
  } catch {
    return step()
  }
}
