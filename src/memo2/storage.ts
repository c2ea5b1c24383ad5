/** What the page keeps on the device while a memo is open. Other pages have their own keys there. */
const KEYS = ['local_placeholder', 'jsonToSend', 'local_padId'] as const
type Key = (typeof KEYS)[number]

// Some web views come without a storage.
const storage = () => window.localStorage as Storage | null

export function readStored(key: Key): string | null {
  return storage()?.getItem(key) ?? null
}

export function store(key: Key, value: string): void {
  try {
    storage()?.setItem(key, value)
  } catch {
    // The storage is full. Nothing that the page itself needs stands there.
  }
}

export function clearStored(): void {
  for (const key of KEYS) storage()?.removeItem(key)
}
