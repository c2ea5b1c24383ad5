import { mkdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { text } from 'node:stream/consumers'
import { type WebSocket, WebSocketServer } from 'ws'
import type { HostService } from '../../service.ts'
import { Pad, type PadMessage, type UserChange } from './pad.ts'

const PATH = '/old-memos'

/** What a page saves, with what the app adds to it. */
interface SaveBody {
  /** The memo's id on the server, or the app's own id for one that was never saved. */
  id?: string
  localId?: string
  /** The open page that saves. It gets the server's answer and none of the news to the others. */
  pageId?: string
  userChange: UserChange
}

/**
 * The server of memos in the older form. `POST /old-memos/save` takes a change and answers what the sender has not seen
 * yet; `GET /old-memos/ID` opens a memo, with `?older=REVISION` for a comparison. A socket at `/old-memos/ID?since=REVISION`
 * tells of every change that other pages make.
 */
export const oldMemos: HostService = host => {
  const folder = join(host.storageFolder, 'old-memos')
  mkdirSync(folder, { recursive: true })
  const pads = new Map<string, Pad>()
  const listeners = new Map<WebSocket, { id: string; pageId: string | null }>()
  const sockets = new WebSocketServer({ noServer: true })

  const fileOf = (id: string) => join(folder, `${encodeURIComponent(id)}.json`)

  function padOf(id: string): Pad {
    const known = pads.get(id)
    if (known) return known
    const pad = new Pad(
      read(fileOf(id)) ?? { padId: `pad-${id}`, pool: { numToAttrib: {}, nextNum: 0 }, revisions: [] },
    )
    pads.set(id, pad)
    return pad
  }

  function save({ id, localId, pageId, userChange }: SaveBody) {
    const memo = id || localId
    if (!memo) throw new Error('A memo without any id')
    const pad = padOf(memo)
    const before = pad.head
    const messages = pad.commit(userChange)
    writeFileSync(`${fileOf(memo)}.new`, JSON.stringify(pad.toStored()))
    renameSync(`${fileOf(memo)}.new`, fileOf(memo))
    for (const [socket, listener] of listeners) {
      if (listener.id === memo && listener.pageId !== pageId) tell(socket, pad.since(before))
    }
    return { id: memo, padId: pad.padId, messages }
  }

  host.socket(PATH, (request, socket, head) =>
    sockets.handleUpgrade(request, socket, head, opened => {
      const { id, query } = partsOf(request.url!)
      listeners.set(opened, { id, pageId: query.get('pageId') })
      opened.on('close', () => listeners.delete(opened))
      tell(opened, padOf(id).since(Number(query.get('since'))))
    }),
  )

  host.route(PATH, async (request, response) => {
    const { id, query } = partsOf(request.url!)
    const older = query.get('older')
    const answer =
      request.method === 'POST'
        ? save(JSON.parse(await text(request)) as SaveBody)
        : { id, ...padOf(id).open(older === null ? undefined : Number(older)) }
    response.writeHead(200, { 'content-type': 'application/json' }).end(JSON.stringify(answer))
  })

  return () => {
    for (const socket of listeners.keys()) socket.terminate()
  }
}

function tell(socket: WebSocket, messages: readonly PadMessage[]) {
  for (const message of messages) socket.send(JSON.stringify(message))
}

function partsOf(url: string) {
  const { pathname, searchParams } = new URL(url, 'http://host')
  return { id: decodeURIComponent(pathname.slice(PATH.length + 1)), query: searchParams }
}

function read(file: string) {
  try {
    return JSON.parse(readFileSync(file, 'utf8'))
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return undefined
    throw error
  }
}
