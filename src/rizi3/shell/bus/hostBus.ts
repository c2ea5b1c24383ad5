import { Platform } from '../platform.ts'
import { AppAdapter } from './appAdapter.ts'
import { EmbeddedHostBus } from './embeddedHostBus.ts'
import type { Asked, HostEventBus } from './hostEvents.ts'

export type { HostEventBus, Listener } from './hostEvents.ts'

/** For a page that was opened by itself: nobody hears it. */
const SilentBus: HostEventBus = {
  emit() {},
  on: () => () => {},
  off() {},
  emitAsync: name => Promise.reject(new Error(`Host event bus unavailable: ${name}`)),
}

let chosen: HostEventBus | undefined

/** The bus of the host that the page finds around itself at the first use. */
function bus(): HostEventBus {
  chosen ??= Platform.isEmbedded() ? EmbeddedHostBus : Platform.isApp() ? AppAdapter : SilentBus
  return chosen
}

/** The only way between the document editor and its host. */
export const hostBus: HostEventBus = {
  emit: (name, payload) => bus().emit(name, payload),
  on: (name, listener) => bus().on(name, listener),
  off: (name, listener) => bus().off(name, listener),
  emitAsync(name, question) {
    const reply = bus().emitAsync(name, question)
    return name === 'auth.token.update' ? withTimeout(isForced(question) ? 30_000 : 10_000, reply) : reply
  },
  get copyCardHTML() {
    return bus().copyCardHTML
  },
}

function isForced(question: unknown): boolean {
  return (question as Asked['auth.token.update']['question']).forceRefresh === true
}

/** Rejects when the host doesn't answer in time: every later token request waits for this one. */
function withTimeout<Reply>(time: number, reply: Promise<Reply>): Promise<Reply> {
  return new Promise((answered, failed) => {
    const timer = setTimeout(() => failed(new Error('Host token request timed out')), time)
    reply.then(answered, failed).finally(() => clearTimeout(timer))
  })
}
