import { getOrAdd } from '../../../common/getOrAdd.ts'
import { isRecord } from '../../../common/isRecord.ts'
import { getContainer, getSubAppName, listenInContainer } from '../container.ts'
import type { HostEventBus, Listener } from './hostEvents.ts'
import { readMessage } from './receivedMessage.ts'

/** What ends each subscription, by event and listener. */
const endings = new Map<string, Map<Listener<never>, () => void>>()

/** The host event bus inside the micro-frontend container, whose own bus many sub-applications share. */
export const EmbeddedHostBus: HostEventBus = {
  emit: (name, payload) => getContainer()?.bus?.emit(name, stamped(payload)),
  on(name, listener) {
    const ofEvent = getOrAdd(endings, name, () => new Map())
    if (!ofEvent.has(listener)) {
      const hear = (message: unknown) =>
        listener(...(readMessage(name, message) as Parameters<typeof listener>))
      ofEvent.set(listener, listenInContainer(name, hear))
    }
    return () => EmbeddedHostBus.off(name, listener)
  },
  off(name, listener) {
    endings.get(name)?.get(listener)?.()
    endings.get(name)?.delete(listener)
  },
  emitAsync: (name, question) =>
    new Promise((answered, failed) => {
      const bus = getContainer()?.bus
      if (bus) bus.emit(name, stamped(question), reply => answered(reply as never))
      else failed(new Error(`Host event bus unavailable: ${name}`))
    }),
}

function stamped(payload: unknown): unknown {
  return isRecord(payload) || payload === undefined
    ? { ...(payload as object), _source: getSubAppName() }
    : payload
}
