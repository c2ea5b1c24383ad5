import type { IncomingMessage, Server, ServerResponse } from 'node:http'
import type { Duplex } from 'node:stream'

/** What a simulated server of the app gets from the development host. */
export interface HostServer {
  http: Server
  /** Answers every request whose path begins with `prefix`. The path in `request.url` stays whole. */
  route(
    prefix: string,
    answer: (request: IncomingMessage, response: ServerResponse) => void | Promise<void>,
  ): void
  /** Takes over every socket that is opened under `prefix`. */
  socket(prefix: string, open: (request: IncomingMessage, socket: Duplex, head: Buffer) => void): void
  /** A folder that lasts until somebody deletes it; the only storage that services use. */
  storageFolder: string
}

/** One simulated server: adds its routes and sockets, and gives back what ends it. */
export type HostService = (
  host: HostServer,
) => Promise<() => void | Promise<void>> | (() => void | Promise<void>)
