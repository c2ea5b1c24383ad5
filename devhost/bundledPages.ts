import type { IncomingMessage, ServerResponse } from 'node:http'
import { extname } from 'node:path'
import { build, type Plugin } from 'vite'
import { PAGES } from '../scripts/pages.ts'
import { shared } from '../vite.config.ts'

const HOST_PAGES = ['index', 'table', 'controls/index', 'hostSide/index']

const TYPES: Record<string, string> = {
  '.html': 'text/html',
  '.js': 'text/javascript',
  '.css': 'text/css',
  '.svg': 'image/svg+xml',
}

/**
 * Bundles the pages and the host once, and returns what answers requests for them; false for all others. Served as it is
 * written, a memo takes a thousand requests, and each window of a test begins with an empty cache.
 */
export async function bundlePages(plugins: Plugin[]) {
  const result = await build({
    ...shared,
    plugins: [...(shared.plugins ?? []), ...plugins],
    configFile: false,
    logLevel: 'error',
    mode: 'development',
    build: {
      write: false,
      minify: false,
      modulePreload: false,
      rolldownOptions: {
        input: [...PAGES.map(page => `${page}.html`), ...HOST_PAGES.map(page => `devhost/${page}.html`)],
      },
    },
  })
  if (!('output' in result)) throw new Error('The pages were not bundled.')
  const files = new Map(
    result.output.map(file => [`/${file.fileName}`, file.type === 'chunk' ? file.code : file.source]),
  )

  return ({ url = '/' }: IncomingMessage, response: ServerResponse): boolean => {
    const path = url.split('?')[0].replace(/\/$/, '/index.html')
    const file = files.get(path)
    if (file === undefined) return false
    const type = TYPES[extname(path)] ?? 'application/octet-stream'
    // Only the names of assets change with their content.
    const caching = path.startsWith('/assets/') ? 'max-age=31536000, immutable' : 'no-cache'
    response.writeHead(200, { 'content-type': type, 'cache-control': caching }).end(file)
    return true
  }
}
