import type { NativeMessage } from '../../../bridge/messages.ts'
import { postCopyToNative } from '../../../bridge/postCopyToNative.ts'
import { getOrAdd } from '../../../common/getOrAdd.ts'
import { getEventTypeByCommandId } from './commandRouting.ts'
import { logDispatch } from './dispatchLog.ts'
import type { HostEventBus, Listener } from './hostEvents.ts'
import { readMessage } from './receivedMessage.ts'

const listeners = new Map<string, Set<Listener<never>>>()
let isInstalled = false

/** The host event bus inside the native app. */
export const AppAdapter: HostEventBus = {
  emit: (name, payload) =>
    window.vesk.sendMessage({ cmdId: name, params: payload as Record<string, unknown> }),
  on(name, listener) {
    getOrAdd(listeners, name, () => new Set()).add(listener)
    return () => AppAdapter.off(name, listener)
  },
  off: (name, listener) => void listeners.get(name)?.delete(listener),
  emitAsync: (name, question) =>
    new Promise(answered => {
      const params = question as Record<string, unknown>
      window.vesk.sendMessage({ cmdId: name, params, complete: reply => answered(reply as never) })
    }),
  copyCardHTML: postCopyToNative,
}

/** Lets the native app's commands in, those first that came before. Whoever must not miss one listens already. */
export function setupNativeHandler(): void {
  if (isInstalled || !window.vesk) return
  isInstalled = true
  console.log('[AppAdapterlog] setupNativeHandler', Date.now())
  window.vesk.handleNativeMessage = dispatch
}

function dispatch(message: NativeMessage) {
  const event = getEventTypeByCommandId(message.cmdId)
  if (!event) return
  logDispatch(String(message.cmdId), event, message)
  const [payload, requestId] = readMessage(event, message)
  for (const listener of [...(listeners.get(event) ?? [])]) {
    try {
      listener(payload as never, requestId)
    } catch (error) {
      console.error('[AppAdapterlog] listener error', error)
    }
  }
}
