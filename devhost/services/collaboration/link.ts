import { IncomingMessage, MessageType } from '@hocuspocus/server'
import type { WebSocket } from 'ws'

/** What a link can keep back, to play a slow or silent server. */
export type Holdable = 'acknowledgements' | 'first sync'

type Sent = Parameters<WebSocket['send']>

const ANSWER_TO_FIRST_SYNC = 1

/** One socket to the server. It carries one memo, and can keep back part of what the server says. */
export class Link {
  /** The memo that it carries, known from its first message on. */
  memo: string | undefined
  private held: { kind: Holdable; message: Sent }[] = []
  private readonly deliver: (...message: Sent) => void
  readonly socket: WebSocket

  constructor(socket: WebSocket, isHeld: (memo: string, kind: Holdable) => boolean) {
    this.socket = socket
    this.deliver = socket.send.bind(socket) as (...message: Sent) => void
    socket.on('message', data => {
      this.memo ??= new IncomingMessage(data).readVarString()
    })
    socket.send = ((...message: Sent) => {
      const kind = holdableKind(message[0])
      if (kind && this.memo !== undefined && isHeld(this.memo, kind)) this.held.push({ kind, message })
      else this.deliver(...message)
    }) as WebSocket['send']
  }

  release(kind: Holdable) {
    const released = this.held.filter(each => each.kind === kind)
    this.held = this.held.filter(each => each.kind !== kind)
    for (const { message } of released) this.deliver(...message)
  }
}

function holdableKind(data: unknown): Holdable | undefined {
  if (!(data instanceof Uint8Array)) return undefined
  const message = new IncomingMessage(data)
  message.readVarString()
  const type = message.readVarUint()
  if (type === MessageType.SyncStatus) return 'acknowledgements'
  if (type === MessageType.Sync && message.readVarUint() === ANSWER_TO_FIRST_SYNC) return 'first sync'
  return undefined
}
