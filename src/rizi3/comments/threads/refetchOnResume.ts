import { useEditorStore } from '../../shell/editorStore.ts'

/** The least time between two refetches, in ms. */
const MIN_INTERVAL = 5000
/** The first wait after a failure. It doubles with each further one, up to the interval. */
const BACKOFF_BASE = 1000

const EVENTS = [
  [document, 'visibilitychange'],
  [window, 'focus'],
  [window, 'online'],
] as const

/**
 * Fetches a list again when the user comes back to the page or the connection returns. `refetch` answers whether it
 * worked. Returns what ends it.
 */
export function refetchOnResume(refetch: () => Promise<boolean>, name: string): () => void {
  const log = (...words: unknown[]) => console.log(`[ResumeRefetch:${name}]`, ...words)
  let nextAllowed = Date.now() + MIN_INTERVAL
  let failures = 0
  let isRunning = false
  let remembered: string | null = null
  let isSkipTold = false
  let isOver = false

  function trigger(reason: string) {
    const wait = nextAllowed - Date.now()
    if (wait > 0) {
      if (!isSkipTold) log('skip', reason, Math.ceil(wait / 1000))
      isSkipTold = true
      return
    }
    isSkipTold = false
    nextAllowed = Date.now() + MIN_INTERVAL
    if (isRunning) {
      remembered = reason
      return log('coalesced', reason)
    }
    void run(reason)
  }

  async function run(reason: string) {
    isRunning = true
    const start = Date.now()
    log('start', reason)
    const isDone = await refetch().catch(error => {
      log('error', error)
      return false
    })
    isRunning = false
    if (isDone) failures = 0
    else nextAllowed = Date.now() + Math.min(BACKOFF_BASE * 2 ** failures++, MIN_INTERVAL)
    log(isDone ? 'done' : 'failed', reason, Date.now() - start, failures)
    const next = remembered
    remembered = null
    if (next && !isOver) await run(next)
  }

  const onEvent = ({ type }: Event) => {
    if (document.visibilityState === 'visible') trigger(type)
  }
  for (const [target, event] of EVENTS) target.addEventListener(event, onEvent)
  const endStore = useEditorStore.subscribe((now, before) => {
    if (now.connectionState.isConnected && !before.connectionState.isConnected) trigger('ws-reconnect')
  })
  return () => {
    isOver = true
    for (const [target, event] of EVENTS) target.removeEventListener(event, onEvent)
    endStore()
  }
}
