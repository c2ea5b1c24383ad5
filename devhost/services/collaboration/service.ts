import { mkdirSync } from 'node:fs'
import type { IncomingMessage } from 'node:http'
import { join } from 'node:path'
import { text } from 'node:stream/consumers'
import { WebSocketServer } from 'ws'
import type { HostService } from '../../service.ts'
import { createCollaborationServer } from './server.ts'

export const COLLABORATION_PATH = '/collaboration'

/**
 * The collaboration server of the development host. Pages open their sockets at its path; people and tests steer it with
 * requests to `/collaboration/MEMO/ACTION`, whose body is JSON. A GET of `/collaboration/MEMO` tells how the memo stands.
 */
export const collaboration: HostService = host => {
  const folder = join(host.storageFolder, 'memos')
  mkdirSync(folder, { recursive: true })
  const server = createCollaborationServer(folder)
  const sockets = new WebSocketServer({ noServer: true })

  host.socket(COLLABORATION_PATH, (request, socket, head) =>
    sockets.handleUpgrade(request, socket, head, opened => server.accept(opened, request)),
  )

  const actions: Record<string, (memo: string, body: never) => unknown> = {
    seed: server.seed,
    conditions: (memo, change) => server.setConditions(memo, change),
    drop: server.dropLinks,
    close: (memo, { reason }: { reason: string }) => server.close(memo, reason),
    notify: server.notify,
    version: server.keepVersion,
    card: server.writeCard,
  }

  host.route(COLLABORATION_PATH, async (request, response) => {
    const [memo, action] = partsOf(request)
    if (request.method === 'POST') {
      if (!memo || !actions[action]) return void response.writeHead(404).end()
      await actions[action](memo, JSON.parse((await text(request)) || '{}') as never)
    }
    response.writeHead(200, { 'content-type': 'application/json' }).end(JSON.stringify(server.report(memo)))
  })

  return server.end
}

function partsOf(request: IncomingMessage): string[] {
  const path = request.url!.slice(COLLABORATION_PATH.length).split('?')[0]
  return path.split('/').slice(1).map(decodeURIComponent)
}
