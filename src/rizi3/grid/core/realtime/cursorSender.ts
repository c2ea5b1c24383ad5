import { CURSOR_THROTTLE_MS } from '../model/contract.ts'
import type { FocusCell, PresenceCursor } from './presence.ts'

/** The cell that the local person is at, as it is told to others. */
export interface LocalCursor {
  focusCell: FocusCell | null
  selection?: PresenceCursor['selection']
  color?: string
}

/**
 * Tells others where the local person is: the first place at once, later ones at most once per interval. In selection mode
 * people are told only of a cell that is really focused, and once more when it is left.
 */
export function createCursorSender(emit: (cursor: LocalCursor) => void, onlyFocused: boolean) {
  let pending: LocalCursor | undefined
  let timer: ReturnType<typeof setTimeout> | undefined
  let wanted: LocalCursor | undefined
  let lastFocused: LocalCursor | undefined
  let isConnected = !onlyFocused

  function sendPending() {
    const cursor = pending
    pending = undefined
    if (!cursor) return
    emit(cursor)
    lastFocused = cursor.focusCell ? cursor : undefined
  }

  function cancel() {
    clearTimeout(timer)
    timer = undefined
    pending = undefined
  }

  function sendSoon(cursor: LocalCursor) {
    pending = cursor
    if (timer !== undefined) return
    sendPending()
    timer = setTimeout(() => {
      timer = undefined
      sendPending()
    }, CURSOR_THROTTLE_MS)
  }

  return {
    send(cursor: LocalCursor) {
      if (!onlyFocused) return sendSoon(cursor)
      wanted = cursor.focusCell ? cursor : undefined
      if (!isConnected) return
      if (cursor.focusCell) return sendSoon(cursor)
      cancel()
      if (!lastFocused) return
      pending = cursor
      sendPending()
    },
    connected(color: string | undefined) {
      if (!onlyFocused) return emit({ focusCell: null, ...(color && { color }) })
      isConnected = true
      if (wanted) sendSoon(wanted)
    },
    disconnected() {
      if (!onlyFocused) return
      isConnected = false
      lastFocused = undefined
      cancel()
    },
    close() {
      if (onlyFocused && lastFocused) emit({ ...lastFocused, focusCell: null })
      cancel()
      wanted = undefined
      lastFocused = undefined
      isConnected = false
    },
  }
}
