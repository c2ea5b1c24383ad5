import { hostBus } from '../bus/hostBus.ts'
import { setStoredToken } from './tokens.ts'

interface TokenRefreshOptions {
  /** Shares a renewal that already runs; without it, a call beside one gets null at once. */
  joinInFlight?: boolean
  /** Asks for a new token even when the host thinks that the old one is still good. */
  forceRefresh?: boolean
  onError?(error: unknown): void
}

let running: { result: Promise<string | null>; isForced: boolean } | undefined

/** Asks the host for a new access token, one request at a time. Gives null when none could be had; never rejects. */
export async function tokenRefresh(options: TokenRefreshOptions = {}): Promise<string | null> {
  const { joinInFlight = false, forceRefresh: isForced = false, onError } = options
  if (running && !joinInFlight) {
    console.warn('[tokenRefresh] Token 刷新已在进行中，跳过重复请求')
    return null
  }
  if (running && isForced && !running.isForced) {
    await running.result
    return tokenRefresh(options)
  }
  running ??= { result: renew(isForced, onError).finally(() => (running = undefined)), isForced }
  return running.result
}

async function renew(isForced: boolean, onError?: (error: unknown) => void): Promise<string | null> {
  try {
    const reply = await hostBus.emitAsync('auth.token.update', isForced ? { forceRefresh: true } : {})
    if (!reply?.token) throw new Error('Invalid token returned by the host application')
    setStoredToken({ token: reply.token, expiresAt: reply.expiresAt })
    return reply.token
  } catch (error) {
    console.error('[tokenRefresh]', error)
    try {
      onError?.(error)
    } catch (fault) {
      console.warn('[tokenRefresh] onError failed', fault)
    }
    return null
  }
}

/** Hands on every access token that the host pushes, until the returned function is called. */
export function subscribeHostTokenPush(onToken: (token: string) => void): () => void {
  return hostBus.on('auth.token.update', ({ token, expiresAt }) => {
    if (typeof token !== 'string' || !token) return
    setStoredToken({ token, expiresAt: typeof expiresAt === 'number' ? expiresAt : undefined })
    console.log('[tokenRefresh] The host pushed a new token')
    try {
      onToken(token)
    } catch (error) {
      console.warn('[tokenRefresh] onToken failed', error)
    }
  })
}
