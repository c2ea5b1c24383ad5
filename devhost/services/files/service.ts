import { createReadStream, existsSync } from 'node:fs'
import { mkdir, writeFile } from 'node:fs/promises'
import type { IncomingMessage, ServerResponse } from 'node:http'
import { join } from 'node:path'
import { buffer } from 'node:stream/consumers'
import type { HostService } from '../../service.ts'
import { documents } from './documents.ts'
import { sendRange } from './sendRange.ts'

/**
 * The app's file server. Everybody may read from it, also a page opened from a file address:
 * - `/files/pdf/NAME.pdf`: a document of the list, whole or in ranges;
 * - `/files/picture/WIDTHxHEIGHT/LABEL.svg`: a picture of this size;
 * - `/files/stored/ID/NAME`: a file that somebody uploaded by posting it there;
 * - `/files/slow/…`: the same as without `slow/`, after three seconds;
 * - `/files/missing/…` is never found, and `/files/hanging/…` never answers.
 */
export const files: HostService = host => {
  host.route('/files/', async (request, response) => {
    response.setHeader('access-control-allow-origin', '*')
    response.setHeader('access-control-allow-headers', 'range')
    response.setHeader('access-control-expose-headers', 'accept-ranges, content-length, content-range')
    if (request.method === 'OPTIONS') return void response.writeHead(204).end()
    const [, , ...path] = decodeURI(request.url!.split('?')[0]).split('/')
    if (path[0] === 'slow') {
      path.shift()
      await new Promise(passed => setTimeout(passed, 3000))
    }
    const [kind, ...rest] = path
    if (kind === 'stored') return answerStored(request, response, join(host.storageFolder, 'files'), rest)
    if (kind === 'hanging') return
    if (kind === 'picture') return sendPicture(response, rest)
    const document = kind === 'pdf' && documents[rest[0].replace('.pdf', '')]
    if (document) return sendRange(request, response, document(), 'application/pdf')
    response.writeHead(404).end()
  })
  return () => {}
}

/** Keeps a file under its id alone, which names no other place. */
async function answerStored(
  request: IncomingMessage,
  response: ServerResponse,
  folder: string,
  [id]: string[],
) {
  if (!/^[\w-]+$/.test(id)) return void response.writeHead(404).end()
  const file = join(folder, id)
  if (request.method === 'POST') {
    await mkdir(folder, { recursive: true })
    await writeFile(file, await buffer(request))
    return void response.writeHead(200, { 'content-type': 'application/json' }).end('{"code":0}')
  }
  if (!existsSync(file)) return void response.writeHead(404).end()
  const type = TYPES[request.url!.split('.').at(-1)!.toLowerCase()] ?? 'application/octet-stream'
  // Somebody's drawing may hold scripts.
  response.writeHead(200, { 'content-type': type, 'content-security-policy': "script-src 'none'" })
  createReadStream(file).pipe(response)
}

const TYPES: Record<string, string> = {
  png: 'image/png',
  jpg: 'image/jpeg',
  jpeg: 'image/jpeg',
  gif: 'image/gif',
  webp: 'image/webp',
  svg: 'image/svg+xml',
  mp4: 'video/mp4',
  mp3: 'audio/mpeg',
  pdf: 'application/pdf',
}

function sendPicture(response: ServerResponse, [size, label]: string[]) {
  const [width, height] = size.split('x').map(Number)
  const name = label.replace('.svg', '').replace(/[<&]/g, '')
  response.writeHead(200, { 'content-type': 'image/svg+xml' }).end(`
    <svg xmlns="http://www.w3.org/2000/svg" width="${width}" height="${height}" viewBox="0 0 ${width} ${height}">
      <linearGradient id="sky" x2="0" y2="1"><stop stop-color="#8fb8de"/><stop offset="1" stop-color="#f6d8ae"/></linearGradient>
      <rect width="100%" height="100%" fill="url(#sky)"/>
      <path d="M0 ${height * 0.7} Q${width * 0.3} ${height * 0.35} ${width * 0.6} ${height * 0.7} T${width} ${height * 0.6} V${height} H0Z" fill="#4d7a5d"/>
      <text x="50%" y="30%" text-anchor="middle" font-family="sans-serif" font-size="${height / 9}" fill="#23324a">${name}</text>
    </svg>`)
}
