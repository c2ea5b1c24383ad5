import { EventEmitter } from 'node:events'
import type { IncomingMessage } from 'node:http'
import type { WebSocket as ServerSocket } from 'ws'

type Accept = (socket: ServerSocket, request: IncomingMessage) => void

/** A way through the network, from a page to the server and back. */
interface Line {
  page: PageSocket
  server: EventEmitter & { readyState: number }
  /** What is under way, oldest first: `up` to the server, `down` to the page. */
  up: Uint8Array[]
  down: Uint8Array[]
}

const OPEN = 1
const CLOSED = 3

/**
 * A network inside a test. Pages open their sockets in it with its `WebSocket`; nothing arrives before the test says so,
 * and no clock is involved.
 */
export function createTestNetwork(accept: Accept) {
  let lines: Line[] = []
  let isDown = false
  const addresses: string[] = []

  class TestSocket extends PageSocket {
    constructor(address: string) {
      super()
      addresses.push(address)
      // A socket that opens or fails tells so only after its maker had time to listen.
      queueMicrotask(() => (isDown ? this.end(1006, '') : connect(this, address)))
    }
  }

  function connect(page: PageSocket, address: string) {
    if (page.readyState === CLOSED) return
    const url = new URL(address)
    const server = Object.assign(new EventEmitter(), {
      readyState: OPEN,
      ping() {},
      send(data: Uint8Array, done?: () => void) {
        line.down.push(Uint8Array.from(data))
        done?.()
      },
      close: (code = 1005, reason = '') => end(line, code, reason),
      terminate: () => end(line, 1006, ''),
    })
    const line: Line = { page, server, up: [], down: [] }
    lines.push(line)
    page.send = data => void line.up.push(Uint8Array.from(data))
    page.close = (code = 1005, reason = '') => end(line, code, reason)
    accept(
      server as unknown as ServerSocket,
      {
        url: url.pathname + url.search,
        headers: {},
      } as IncomingMessage,
    )
    page.readyState = OPEN
    page.tell('open', {})
  }

  function end(line: Line, code: number, reason: string) {
    if (!lines.includes(line)) return
    lines = lines.filter(other => other !== line)
    line.server.readyState = CLOSED
    line.server.emit('close', code, Buffer.from(reason))
    line.page.end(code, reason)
  }

  /** Delivers the oldest message of one direction; false when there is none. */
  function deliverOne(line: Line, direction: 'up' | 'down'): boolean {
    const data = line[direction].shift()
    if (!data) return false
    if (direction === 'up') line.server.emit('message', data)
    else line.page.tell('message', { data: data.buffer })
    return true
  }

  return {
    WebSocket: TestSocket as unknown as typeof WebSocket,
    /** Every address that a page has opened, in order. */
    addresses,
    get lines(): readonly Line[] {
      return lines
    },
    deliverOne,

    /** Delivers everything, and what is sent in answer, until nobody has anything left to say. */
    async settle() {
      for (let quiet = 0; quiet < 3; ) {
        const delivered = lines.flatMap(line => [deliverOne(line, 'up'), deliverOne(line, 'down')])
        quiet = delivered.includes(true) ? 0 : quiet + 1
        await promisesRun()
      }
    },

    /** Ends lines, all or those of one page, as the server would or as a lost link does; what is under way is lost. */
    cut(which: (line: Line) => boolean = () => true, code = 1006, reason = '') {
      for (const line of lines.filter(which)) end(line, code, reason)
    },

    /** While the network is down, every new socket fails. */
    setDown(down: boolean) {
      isDown = down
      if (down) this.cut()
    },
  }
}

/** Lets every promise that can go on do so, without any timer. */
async function promisesRun() {
  for (let turn = 0; turn < 30; turn++) await Promise.resolve()
}

/** The part of the browser's socket that the sync client uses. */
class PageSocket {
  static readonly OPEN = OPEN
  readyState = 0
  binaryType = 'arraybuffer'
  private readonly listeners = new Map<string, Set<(event: unknown) => void>>()

  addEventListener(type: string, listener: (event: unknown) => void) {
    const listeners = this.listeners.get(type) ?? new Set()
    this.listeners.set(type, listeners.add(listener))
  }

  removeEventListener(type: string, listener: (event: unknown) => void) {
    this.listeners.get(type)?.delete(listener)
  }

  tell(type: string, event: object) {
    for (const listener of [...(this.listeners.get(type) ?? [])]) listener(event)
  }

  end(code: number, reason: string) {
    if (this.readyState === CLOSED) return
    this.readyState = CLOSED
    this.tell('close', { code, reason })
  }

  send(_data: Uint8Array) {}

  close() {
    this.readyState = CLOSED
  }
}
