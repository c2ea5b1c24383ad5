import { maskedText } from '../../../common/maskedText.ts'

const received = new Map<string, number>()

const OWN_TAGS = new Set(['toolbar.command.atomic', 'editor.insert.file'])

/**
 * Logs a command of the native app: whole when it is the first of its kind, then a short line with the count. With
 * `appLog=all` in the page's address every command is logged whole.
 */
export function logDispatch(commandId: string, event: string, message: unknown): void {
  const count = (received.get(commandId) ?? 0) + 1
  received.set(commandId, count)
  if (count > 1 && !wantsAll()) console.log(`[AppAdapterlog] ${event} ×${count}`)
  else console.log(`[${OWN_TAGS.has(event) ? event : 'AppAdapterlog'}] dispatch`, event, maskedText(message))
}

function wantsAll(): boolean {
  return new URLSearchParams(location.search).get('appLog') === 'all'
}
