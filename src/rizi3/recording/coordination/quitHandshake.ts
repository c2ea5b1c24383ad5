/*
 * Lets the host ask this page to prepare before it quits, and answers whether that worked. A
 * random token ties registration, requests and answers together, and the returned function stops
 * listening before it tells the host so.
 */
import { randomId } from '../../../common/randomId.ts'
import { hostBus } from '../../shell/bus/hostBus.ts'

declare module '../../shell/bus/hostEvents.ts' {
  interface ToHost {
    'memo:recording:quit-register': { token: string; enabled: boolean }
    'memo:recording:quit-complete': { requestId: string; token: string; ok: boolean }
  }
  interface ToPage {
    'memo:recording:prepare-quit': { token: string; requestId: string }
  }
}

/** Has the host wait for `prepare` before it quits, until the returned function is called. */
export function registerQuitHandshake(prepare: () => unknown): () => void {
  const token = randomId()
  const runs = new Map<string, Promise<boolean>>()
  const end = hostBus.on('memo:recording:prepare-quit', async request => {
    const { requestId } = request
    if (request.token !== token) return
    const run = runs.get(requestId) ?? prepared(prepare)
    // Stored before the await, so a repeated request shares the run and still gets its own answer.
    runs.set(requestId, run)
    hostBus.emit('memo:recording:quit-complete', { requestId, token, ok: await run })
  })
  hostBus.emit('memo:recording:quit-register', { token, enabled: true })
  return () => {
    end()
    hostBus.emit('memo:recording:quit-register', { token, enabled: false })
  }
}

async function prepared(prepare: () => unknown): Promise<boolean> {
  try {
    // The await catches a rejection as well as a throw; either becomes false, and the host gets
    // its answer.
    await prepare()
    return true
  } catch (error) {
    console.error('[AIMeetingNote] prepare-quit', error)
    return false
  }
}
