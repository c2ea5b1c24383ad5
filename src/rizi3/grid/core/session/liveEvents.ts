import { normalizeOp } from '../model/realtimeOp.ts'
import type { ReceivedEvent } from '../realtime/inbox.ts'
import { isMissingBefore } from '../rows/rowCoordinatorError.ts'
import { isRowEvent } from '../rows/rowEvents.ts'
import type { SessionParts } from './sessionParts.ts'
import { applyTableEvent, effectOf } from './tableEvents.ts'

/** Applies what others do as soon as it is told. What an event doesn't say is read from the server. */
export function createLiveEvents(parts: SessionParts, catchUp: (mode?: 'full') => void) {
  const { options, coordinator, flusher } = parts
  let waiting: unknown[] = []
  let applying: Promise<void> | undefined

  /** As many at a time as have come. */
  async function applyWaiting() {
    while (waiting.length) {
      const events = waiting
      waiting = []
      try {
        const update = await coordinator.remote(events)
        const isForeign = (event: unknown) => normalizeOp(event)?.clientId !== options.clientId
        if (update.hasCellUpdates && events.some(isForeign)) options.onCellsCommitted?.()
      } catch (error) {
        // The server's log has the events, too.
        if (!isMissingBefore(error)) options.onTrace?.('sync:event-failed', { 原因: error })
        if (parts.isActive()) catchUp()
      }
    }
  }

  return {
    onEvent(event: ReceivedEvent) {
      const op = event.kind === 'op' && parts.isActive() ? normalizeOp(event.op) : null
      if (!op) return
      if (isRowEvent(op)) {
        waiting.push(event.op)
        applying ??= applyWaiting().finally(() => {
          applying = undefined
        })
        return
      }
      applyTableEvent(parts, op)
      const effect = effectOf(op)
      // The answer brings the column, too.
      const isAnswered = op.opId !== undefined && flusher.isSending(op.opId)
      if (effect === 'cells') catchUp('full')
      else if (effect === 'columns' && !isAnswered) catchUp()
    },
    waitForIdle: async () => void (await applying),
  }
}
