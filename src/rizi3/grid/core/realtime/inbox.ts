export interface InboxEvent {
  kind: string
  [member: string]: unknown
}

export type ReceivedEvent = InboxEvent & { source: string; at: number }

/** "buffer" holds events back. */
type Gate = 'apply' | 'buffer'

export interface Delivery {
  gate: Gate
  /** It was held back. */
  replayed: boolean
}

interface InboxOptions {
  onEvent(event: ReceivedEvent, delivery: Delivery): void
  now?(): number
  maxBuffer?: number
}

type Middleware = (event: ReceivedEvent, delivery: Delivery, next: (event: ReceivedEvent) => void) => void

export type Inbox = ReturnType<typeof createInbox>

/** The one way by which events reach a session. While its gate is closed they wait and keep their order. */
export function createInbox({ onEvent, now = Date.now, maxBuffer = 5000 }: InboxOptions) {
  const sources = new Map<string, { unsubscribe(): void }>()
  let middleware: Middleware[] = []
  let buffer: ReceivedEvent[] = []
  let gate: Gate = 'apply'
  let dropped = 0

  function deliver(event: ReceivedEvent, delivery: Delivery) {
    const chain = [...middleware]
    const pass = (at: number) => (passed: ReceivedEvent) => {
      if (at < chain.length) chain[at](passed, delivery, pass(at + 1))
      else onEvent(passed, delivery)
    }
    pass(0)(event)
  }

  function receive(source: string, event: InboxEvent, bypassGate = false) {
    const received = { ...event, source, at: now() }
    if (gate === 'apply' || bypassGate) return deliver(received, { gate, replayed: false })
    buffer.push(received)
    if (buffer.length <= maxBuffer) return
    buffer.shift()
    dropped++
  }

  return {
    /** Takes a source's events until the returned function is called. A second source of that name replaces the first. */
    addSource(name: string, subscribe: (emit: (event: InboxEvent) => void) => () => void): () => void {
      sources.get(name)?.unsubscribe()
      const source = { unsubscribe: subscribe(event => receive(name, event)) }
      sources.set(name, source)
      return () => {
        if (sources.get(name) !== source) return
        sources.delete(name)
        source.unsubscribe()
      }
    },
    /** Lets a function see events first; what it doesn't pass on is swallowed. */
    use(step: Middleware): () => void {
      middleware.push(step)
      return () => {
        middleware = middleware.filter(each => each !== step)
      }
    },
    gate(next: Gate) {
      if (next === gate) return
      gate = next
      if (next === 'buffer') return
      const held = buffer
      buffer = []
      for (const event of held) deliver(event, { gate, replayed: true })
    },
    currentGate: () => gate,
    push: (source: string, event: InboxEvent, { bypassGate = false } = {}) =>
      receive(source, event, bypassGate),
    /** Forgets the oldest events that wait: something else has told of them by now. */
    forget(count: number) {
      buffer.splice(0, count)
    },
    stats: () => ({ buffered: buffer.length, sources: [...sources.keys()], ...(dropped > 0 && { dropped }) }),
    dispose() {
      for (const source of sources.values()) source.unsubscribe()
      sources.clear()
      middleware = []
      buffer = []
    },
  }
}
