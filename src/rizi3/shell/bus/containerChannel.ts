import { createEmitter } from '../../../common/createEmitter.ts'
import { randomId } from '../../../common/randomId.ts'
import { getContainer, listenInContainer, scopedEvent } from '../container.ts'
import type { RemoteMessage, RemoteTransport } from './remoteBridge.ts'

/** The event under which both sides of a remote bridge talk on the container's bus. */
export const REMOTE_BRIDGE_EVENT = 'remote-bridge'

/** Carries a remote bridge over the container's bus, which returns every message to its sender, too. */
export function openContainerChannel(channel: string): RemoteTransport & { close(): void } {
  const sender = randomId()
  const event = scopedEvent(REMOTE_BRIDGE_EVENT, channel)
  const messages = createEmitter<RemoteMessage>()
  const close = listenInContainer(event, received => {
    const message = received as RemoteMessage & { sender?: string }
    if (message?.channel !== channel || message.sender === sender) return
    messages.emit(message)
  })
  return {
    send: message => getContainer()?.bus?.emit(event, { ...message, sender }),
    on: messages.subscribe,
    close,
  }
}
