/** Keeps texts in the browser for some days. A browser that refuses is no reason to fail: reads then give null. */
export interface ExpiringStorage {
  setItem(key: string, value: string, days?: number): void
  getItem(key: string): string | null
  removeItem(key: string): void
  getStorageType(): string
}

const DAY = 86_400_000

export const CookieStorage: ExpiringStorage = {
  setItem(key, value, days = 7) {
    attempt('[Cookie]', () => {
      const expires = new Date(Date.now() + days * DAY).toUTCString()
      const secure = location.protocol === 'https:' ? '; Secure' : ''
      // biome-ignore lint/suspicious/noDocumentCookie: the cookie store is missing in the oldest web views
      document.cookie = `${key}=${encodeURIComponent(value)}; expires=${expires}; path=/; SameSite=Lax${secure}`
    })
  },
  getItem: key =>
    attempt('[Cookie]', () => {
      const pieces = `; ${document.cookie}`.split(`; ${key}=`)
      // The same name twice comes from two paths; nobody knows which one is meant.
      return pieces.length === 2 ? decodeURIComponent(pieces[1].split(';')[0]) || null : null
    }),
  removeItem: key => CookieStorage.setItem(key, '', -1),
  getStorageType: () => 'cookie',
}

export const ExpiringLocalStorage: ExpiringStorage = {
  setItem(key, value, days) {
    attempt('[Storage]', () => {
      localStorage.setItem(key, value)
      if (days && days > 0) localStorage.setItem(expiryOf(key), String(Date.now() + days * DAY))
    })
  },
  getItem: key =>
    attempt('[Storage]', () => {
      const expiry = Number.parseInt(localStorage.getItem(expiryOf(key)) ?? '', 10)
      if (Date.now() > expiry) ExpiringLocalStorage.removeItem(key)
      return localStorage.getItem(key)
    }),
  removeItem(key) {
    attempt('[Storage]', () => {
      localStorage.removeItem(key)
      localStorage.removeItem(expiryOf(key))
    })
  },
  getStorageType: () => 'localStorage',
}

const expiryOf = (key: string) => `__expiry__${key}`

function attempt<Result>(tag: string, action: () => Result): Result | null {
  try {
    return action()
  } catch (error) {
    console.error(tag, error)
    return null
  }
}
