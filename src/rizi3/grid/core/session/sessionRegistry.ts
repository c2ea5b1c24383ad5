/** What the registry needs of a session. */
export interface RegisteredSession {
  /** Whether everything that people did here has reached the server, or is safe without this session. */
  mayBeReleased(): Promise<boolean>
  /** Whether whoever opens the table needs a new session, because this one can't send any more. */
  isRetired?(): boolean
  /** Removes everything that this device keeps of the table. */
  purge(): Promise<unknown>
  dispose(): void
}

interface Entry<Session> {
  session: Session
  holders: number
  timer?: ReturnType<typeof setTimeout>
  opening?: Promise<boolean>
  isRevoked: boolean
  cleanup?: Cleanup
}

/** Removing a table's data. One that failed is run again before anybody sees the table. */
interface Cleanup {
  run(): Promise<void>
  pending?: Promise<void>
  hasFailed: boolean
}

/**
 * Shares one session among all who show the same table, and ends it a while after the last of them has gone, unless writes
 * still wait in it.
 */
export function createSessionRegistry<Session extends RegisteredSession>({ idleMs = 30_000 } = {}) {
  const entries = new Map<string, Entry<Session>>()

  const isCurrent = (key: string, entry: Entry<Session>) => entries.get(key) === entry
  const entryOf = (key: string, session?: Session) => {
    const entry = entries.get(key)
    return session && entry?.session !== session ? undefined : entry
  }

  function startCleanup(key: string, entry: Entry<Session>, cleanup: Cleanup) {
    entry.cleanup = cleanup
    cleanup.hasFailed = false
    cleanup.pending = cleanup
      .run()
      .catch(error => {
        cleanup.hasFailed = true
        console.warn('[grid] revoke cleanup failed', error)
      })
      .finally(() => {
        cleanup.pending = undefined
        for (const each of entries.values()) {
          if (each.cleanup === cleanup && !cleanup.hasFailed) each.cleanup = undefined
        }
        if (!entry.isRevoked) return
        entry.session.dispose()
        if (!cleanup.hasFailed && !entry.holders && isCurrent(key, entry)) entries.delete(key)
      })
  }

  /** Puts a new session in the place of one whose table was taken away. */
  function renew(key: string, old: Entry<Session> | undefined, create: () => Session): Entry<Session> {
    const entry: Entry<Session> = { session: create(), holders: 0, isRevoked: false }
    entries.set(key, entry)
    if (!old) return entry
    clearTimeout(old.timer)
    if (!old.isRevoked) old.session.dispose()
    if (old.cleanup?.hasFailed) startCleanup(key, entry, old.cleanup)
    else entry.cleanup = old.cleanup
    return entry
  }

  function waitUntilIdle(key: string, entry: Entry<Session>) {
    clearTimeout(entry.timer)
    entry.timer = setTimeout(() => void endIdle(key, entry), idleMs)
  }

  async function endIdle(key: string, entry: Entry<Session>) {
    await entry.cleanup?.pending
    const mayGo = await entry.session.mayBeReleased().catch(() => false)
    if (!isCurrent(key, entry) || entry.holders || entry.isRevoked) return
    if (!mayGo) return waitUntilIdle(key, entry)
    entry.session.dispose()
    entries.delete(key)
  }

  function hold(entry: Entry<Session>) {
    clearTimeout(entry.timer)
    entry.holders++
  }

  function letGo(key: string, entry: Entry<Session>) {
    if (!isCurrent(key, entry) || !entry.holders || --entry.holders) return
    entry.opening = undefined
    if (!entry.isRevoked) waitUntilIdle(key, entry)
    else if (!entry.cleanup) entries.delete(key)
  }

  return {
    /** Gives the table's session, made if need be, until `release` is called. */
    acquire(key: string, create: () => Session): { session: Session; release(): void } {
      const known = entries.get(key)
      const isUsable = known && !known.isRevoked && !known.cleanup?.hasFailed && !known.session.isRetired?.()
      const entry = isUsable ? known : renew(key, known, create)
      hold(entry)
      let isHeld = true
      return {
        session: entry.session,
        release() {
          if (isHeld) letGo(key, entry)
          isHeld = false
        },
      }
    },

    /** Holds a session that somebody has already. */
    retain(key: string, session: Session): void {
      const entry = entryOf(key, session)
      if (entry) hold(entry)
    },
    release(key: string, session?: Session): void {
      const entry = entryOf(key, session)
      if (entry) letGo(key, entry)
    },

    /** The account may not see the table any more: nothing of it stays on this device. */
    revoke(key: string, session: Session): boolean {
      const entry = entryOf(key, session)
      if (!entry || entry.isRevoked) return false
      clearTimeout(entry.timer)
      entry.opening = undefined
      entry.isRevoked = true
      const earlier = entry.cleanup
      startCleanup(key, entry, {
        hasFailed: false,
        async run() {
          if (earlier?.hasFailed) await earlier.run()
          else if (earlier?.pending) await earlier.pending
          await session.purge()
        },
      })
      return true
    },

    /** The removal of the table's data, while it runs. Nobody may open the table before it ends. */
    waitForCleanup: (key: string, session?: Session): Promise<void> | undefined =>
      entryOf(key, session)?.cleanup?.pending,

    /** Opens the table once for all holders. An opening that fails, or gives false, is tried again by the next call. */
    ensureOpened(key: string, open: () => Promise<boolean>, session?: Session): Promise<boolean> {
      const entry = entries.get(key)
      if (!entry) return open()
      if (entry.isRevoked || (session && entry.session !== session)) return Promise.resolve(false)
      if (entry.opening) return entry.opening
      const opening = open()
      entry.opening = opening
      const forget = () => {
        if (entry.opening === opening) entry.opening = undefined
      }
      opening.then(isOpen => isOpen || forget(), forget)
      return opening
    },
    invalidateOpened(key: string, session?: Session): void {
      const entry = entryOf(key, session)
      if (entry) entry.opening = undefined
    },

    peek: (key: string): Session | undefined => entries.get(key)?.session,
    size: () => entries.size,
    active: (): string[] => [...entries.keys()],
    clear(): void {
      for (const { timer, session, isRevoked } of entries.values()) {
        clearTimeout(timer)
        if (!isRevoked) session.dispose()
      }
      entries.clear()
    },
  }
}
