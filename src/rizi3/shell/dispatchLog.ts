import { maskedText } from '../../common/maskedText.ts'

const received = new Map<string, number>()

/**
 * Logs a command of the native app: whole when it is the first of its kind, then a short line with the count. With
 * `appLog=all` in the page's address every command is logged whole.
 */
export function logDispatch(commandId: string, event: string, message: unknown): void {
  const count = (received.get(commandId) ?? 0) + 1
  received.set(commandId, count)
  if (count > 1 && !wantsAll()) console.log(`[AppAdapterlog] ${event} ×${count}`)
  else console.log(`[AppAdapterlog] [${event}] dispatch`, maskedText(message))
}

function wantsAll(): boolean {
  return new URLSearchParams(location.search).get('appLog') === 'all'
}
