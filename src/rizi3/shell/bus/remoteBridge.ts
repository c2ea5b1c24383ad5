import { randomId } from '../../../common/randomId.ts'

type Method = (...params: never[]) => unknown

/** What the two sides of a bridge send each other. */
export type RemoteMessage = { channel: string; requestId: string } & (
  | { kind: 'rpc.call' | 'rpc.notify'; method: string; params: unknown[] }
  | { kind: 'rpc.result'; ok: boolean; data?: unknown; error?: string }
)

export interface RemoteTransport {
  send(message: RemoteMessage): void
  /** Returns what ends it. */
  on(listener: (message: RemoteMessage) => void): () => void
}

export interface RemoteBridge {
  /** Lets the other side call these functions. */
  implement(methods: Record<string, Method | undefined>): void
  /** Calls the other side's functions and waits for what they return. */
  call: Record<string, (...params: unknown[]) => Promise<unknown>>
  /** Calls them without waiting. */
  notify: Record<string, (...params: unknown[]) => void>
  destroy(): void
}

const CALL_TIMEOUT = 30_000

interface PendingCall {
  resolve(data: unknown): void
  reject(error: Error): void
  timer: ReturnType<typeof setTimeout>
}

/** Lets the editor and its host call each other's functions. */
export function createRemoteBridge(channel: string, transport: RemoteTransport): RemoteBridge {
  const methods = new Map<string, Method>()
  const calls = new Map<string, PendingCall>()

  const stopListening = transport.on(message => {
    if (message.kind === 'rpc.call') void answer(message.requestId, message.method, message.params)
    else if (message.kind === 'rpc.notify') void takeNotice(message.method, message.params)
    else if (message.kind === 'rpc.result') settle(message)
  })

  const run = async (method: string, params: unknown[]) => methods.get(method)?.(...(params as never[]))

  async function answer(requestId: string, method: string, params: unknown[]) {
    // The caller's own time-out ends a call that nobody implements.
    if (!methods.has(method)) return
    const result = await run(method, params).then(
      data => ({ ok: true, data }),
      error => ({ ok: false, error: error instanceof Error ? error.message : String(error) }),
    )
    transport.send({ channel, kind: 'rpc.result', requestId, ...result })
  }

  async function takeNotice(method: string, params: unknown[]) {
    try {
      await run(method, params)
    } catch (error) {
      console.warn(`remote-bridge: notify "${method}" failed`, error)
    }
  }

  function settle({ requestId, ok, data, error }: Extract<RemoteMessage, { kind: 'rpc.result' }>) {
    const call = takeCall(requestId)
    if (ok) call?.resolve(data)
    else call?.reject(new Error(error ?? 'remote-bridge: remote call failed'))
  }

  function takeCall(requestId: string): PendingCall | undefined {
    const call = calls.get(requestId)
    calls.delete(requestId)
    clearTimeout(call?.timer)
    return call
  }

  function call(method: string, params: unknown[]): Promise<unknown> {
    const requestId = randomId()
    return new Promise((resolve, reject) => {
      const timer = setTimeout(() => {
        const message = `remote-bridge: call "${method}" timed out after ${CALL_TIMEOUT} ms`
        takeCall(requestId)?.reject(new Error(message))
      }, CALL_TIMEOUT)
      calls.set(requestId, { resolve, reject, timer })
      transport.send({ channel, kind: 'rpc.call', requestId, method, params })
    })
  }

  return {
    implement(added) {
      for (const [name, method] of Object.entries(added)) if (method) methods.set(name, method)
    },
    call: functionsByName(call),
    notify: functionsByName((method, params) =>
      transport.send({ channel, kind: 'rpc.notify', requestId: randomId(), method, params }),
    ),
    destroy() {
      stopListening()
      methods.clear()
      for (const requestId of [...calls.keys()])
        takeCall(requestId)?.reject(new Error('remote-bridge: bridge destroyed'))
    },
  }
}

/** An object on which every name is a function that hands its name and parameters on. */
function functionsByName<Result>(
  perform: (name: string, params: unknown[]) => Result,
): Record<string, (...params: unknown[]) => Result> {
  return new Proxy(
    {},
    {
      get:
        (_, name) =>
        (...params: unknown[]) =>
          perform(String(name), params),
    },
  )
}
