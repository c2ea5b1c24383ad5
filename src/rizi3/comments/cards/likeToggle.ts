import { useEffect, useRef } from 'react'

export interface LikeState {
  liked: boolean
  count: number
}

interface LikeOptions {
  getLikeState(id: string): LikeState | null | undefined
  setLikeState(id: string, liked: boolean, count: number): void
  /** Toggles the like on the server. True when it accepted. */
  requestLike(id: string): Promise<boolean>
}

/** How long likes wait for the user to change their mind, in ms. */
const QUIET = 400

/** Shows a like at once and sends the net change of several clicks. A refused one goes back. */
export function createLikeToggle({ getLikeState, setLikeState, requestLike }: LikeOptions) {
  const inFlight = new Set<string>()
  const timers = new Map<string, ReturnType<typeof setTimeout>>()
  /** What the server holds, for ids with a change that it hasn't answered. */
  const confirmed = new Map<string, LikeState>()

  async function flush(id: string) {
    timers.delete(id)
    const current = getLikeState(id)
    const known = confirmed.get(id)
    if (inFlight.has(id) || !known) return
    if (!current || current.liked === known.liked) return void confirmed.delete(id)
    inFlight.add(id)
    const sent = { ...current }
    const isAccepted = await requestLike(id).catch(() => false)
    inFlight.delete(id)
    if (isAccepted) confirmed.set(id, sent)
    else setLikeState(id, known.liked, known.count)
    // The user may have clicked again meanwhile.
    if (!timers.has(id)) await flush(id)
  }

  return {
    toggle(id: string) {
      const state = getLikeState(id)
      if (!state) return
      if (!confirmed.has(id)) confirmed.set(id, { ...state })
      setLikeState(id, !state.liked, Math.max(0, state.count + (state.liked ? -1 : 1)))
      clearTimeout(timers.get(id))
      timers.set(
        id,
        setTimeout(() => void flush(id), QUIET),
      )
    },
    /** The ids whose shown state the server doesn't know yet. */
    pendingIds: (): ReadonlySet<string> => new Set(confirmed.keys()),
    /** Sends at once what still waits: the user has made up their mind by leaving. */
    end() {
      for (const [id, timer] of timers) {
        clearTimeout(timer)
        void flush(id)
      }
    },
  }
}

/** The same for a component: it ends when the component goes. */
export function useLikeToggle(options: LikeOptions) {
  const latest = useRef(options)
  latest.current = options
  const likes = useRef<ReturnType<typeof createLikeToggle>>(undefined)
  likes.current ??= createLikeToggle({
    getLikeState: id => latest.current.getLikeState(id),
    setLikeState: (...state) => latest.current.setLikeState(...state),
    requestLike: id => latest.current.requestLike(id),
  })
  useEffect(() => () => likes.current!.end(), [])
  return likes.current
}
