import type { IncomingMessage, ServerResponse } from 'node:http'

/** Sends a file, or the piece that the request names. */
export function sendRange(
  request: IncomingMessage,
  response: ServerResponse,
  file: Buffer,
  contentType: string,
) {
  const wanted = /^bytes=(\d+)-(\d*)$/.exec(request.headers.range ?? '')
  const headers = { 'content-type': contentType, 'accept-ranges': 'bytes' }
  if (!wanted) return void response.writeHead(200, { ...headers, 'content-length': file.length }).end(file)
  const start = Number(wanted[1])
  const end = Math.min(wanted[2] ? Number(wanted[2]) : file.length - 1, file.length - 1)
  if (start > end) return void response.writeHead(416, { 'content-range': `bytes */${file.length}` }).end()
  response.writeHead(206, {
    ...headers,
    'content-length': end - start + 1,
    'content-range': `bytes ${start}-${end}/${file.length}`,
  })
  response.end(file.subarray(start, end + 1))
}
