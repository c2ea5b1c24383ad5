import { CookieStorage, ExpiringLocalStorage } from '../../../common/expiringStorage.ts'

/** What the host says of a login. Lifetimes are in seconds. */
interface AuthData {
  token?: string
  refresh_token?: string
  expires_in?: number
  refresh_expires_in?: number
}

interface StoredToken {
  token: string
  expiresAt?: number
}

const SECONDS_A_DAY = 86_400

/** The tokens themselves stay in memory: after a reload the host gives them again. */
const secrets = new Map<string, string>()
let stored: StoredToken | null = null

/** Keeps a login: its tokens for the life of the page, its times in the browser's storage. */
export function saveAuthData({ token, refresh_token, expires_in, refresh_expires_in }: AuthData): void {
  if (token) secrets.set('auth_token', token)
  if (refresh_token) secrets.set('refresh_token', refresh_token)
  const storage = hasLocalStorage() ? ExpiringLocalStorage : CookieStorage
  const days = expires_in ? Math.ceil(expires_in / SECONDS_A_DAY) : 7
  if (expires_in) storage.setItem('expires_in', String(expires_in), days)
  if (refresh_expires_in) storage.setItem('refresh_expires_in', String(refresh_expires_in), days)
  storage.setItem('auth_timestamp', String(Date.now()), days)
}

function hasLocalStorage(): boolean {
  try {
    return Boolean(window.localStorage)
  } catch {
    return false
  }
}

/** Holds a renewed token, which connections prefer to the one that they were configured with. */
export function setStoredToken(renewed: StoredToken): void {
  stored = renewed
  secrets.set('auth_token', renewed.token)
}

export function getStoredToken(): string | null {
  return stored?.token ?? null
}

export function resetStoredToken(): void {
  stored = null
}

/** The newest access token that the host gave to this page. */
export function currentAccessToken(): string {
  return secrets.get('auth_token') ?? ''
}
