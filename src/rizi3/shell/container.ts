/** The web or desktop host that embeds the document editor as a sub-application. Only this file knows where it is found. */
export interface Container {
  /** The host configuration, with `_name`, the sub-application's name, and `lang`. */
  props?: Record<string, unknown>
  bus?: ContainerBus
  /** The window outside the sub-application's sandbox. */
  rawWindow?: Window
  /** Where the editor lives when the container shields its styles; the document's styles don't reach into it. */
  shadowRoot?: ShadowRoot
  /** Carries out a server request with the host's own login. */
  request?(request: {
    url: string
    method: 'GET' | 'POST'
    data?: unknown
    databaseTableId?: string
  }): Promise<unknown>
}

export type ReplyCallback = (reply: unknown) => void

/** An emitted event reaches every subscriber, the emitter's own included. */
export interface ContainerBus {
  emit(event: string, payload: unknown, reply?: ReplyCallback): void
  on(event: string, handler: (payload: unknown, reply?: ReplyCallback) => void): void
  off(event: string, handler: (payload: unknown, reply?: ReplyCallback) => void): void
}

/** The name of the container's global object. */
export const CONTAINER_GLOBAL = '__ORVIK_CONTAINER__'

export function getContainer(): Container | undefined {
  return (globalThis as Record<string, unknown>)[CONTAINER_GLOBAL] as Container | undefined
}

/** The sub-application's name: the container's bus carries the events of every sub-application. */
export function getSubAppName(): string | undefined {
  const name = getContainer()?.props?._name
  return typeof name === 'string' && name ? name : undefined
}

/** The container's name for an event that it sends to one sub-application alone. */
export function scopedEvent(event: string, subApp = getSubAppName()): string {
  return subApp ? `${event}:${subApp}` : event
}

/** What ends each subscription. The container's bus outlives the page, and would keep all of it in memory. */
const subscriptions = new Set<() => void>()
globalThis.addEventListener?.('pagehide', event => {
  if (!event.persisted) for (const end of subscriptions) end()
})

const WAIT_FOR_BUS = { interval: 100, most: 30 }

/**
 * Listens on the container's bus until the returned function is called. Of the events that all sub-applications share,
 * those that name another one as their source are dropped. A scoped event is ours whoever sends it.
 */
export function listenInContainer(
  event: string,
  listener: (payload: unknown, reply?: ReplyCallback) => void,
): () => void {
  return withContainerBus(bus => {
    const name = getSubAppName()
    const isScoped = name !== undefined && event.endsWith(`:${name}`)
    const handler: typeof listener = (payload, reply) => {
      const source = (payload as { _source?: unknown } | null | undefined)?._source
      if (isScoped || !source || source === getSubAppName()) listener(payload, reply)
    }
    const end = () => {
      subscriptions.delete(end)
      bus.off(event, handler)
    }
    subscriptions.add(end)
    bus.on(event, handler)
    return end
  })
}

/** Uses the container's bus as soon as it is there: at once, or within the next seconds. Returns what ends the use. */
export function withContainerBus(use: (bus: ContainerBus) => () => void): () => void {
  let end = () => {}
  function look(attempt: number) {
    const bus = getContainer()?.bus
    if (bus) {
      end = use(bus)
    } else if (attempt < WAIT_FOR_BUS.most) {
      const timer = setTimeout(() => look(attempt + 1), WAIT_FOR_BUS.interval)
      end = () => clearTimeout(timer)
    } else {
      console.warn('[container] The event bus is missing: the host is not heard.')
    }
  }
  look(0)
  return () => end()
}
