import { mkdir } from 'node:fs/promises'
import { createServer, type IncomingMessage, type Server, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { resolve } from 'node:path'
import { createServer as createPages, type Plugin } from 'vite'
import { shared } from '../vite.config.ts'
import { bundlePages } from './bundledPages.ts'
import type { HostServer } from './service.ts'
import { services } from './services/index.ts'

export interface RunningHost {
  url: string
  close(): Promise<void>
}

interface HostOptions {
  port: number
  storageFolder?: string
  /** For tests: serves the pages as they are at the start, which open faster. Else an edited source shows at once. */
  isBundled?: boolean
}

/** Starts the development host: the pages, served as they are written, and the simulated servers behind them. */
export async function startHost(options: HostOptions): Promise<RunningHost> {
  const http = createServer(
    (request, response) => void inside.then(({ answer }) => answer(request, response)),
  )
  // First of all: where the port is taken, another host may be using the same caches and storage.
  await new Promise<void>((listening, failed) => {
    http.once('error', failed)
    http.listen(options.port, '127.0.0.1', listening)
  })
  const inside = openPagesAndServices(http, options)
  const { close } = await inside
  return {
    url: `http://127.0.0.1:${(http.address() as AddressInfo).port}/`,
    async close() {
      await close()
      http.closeAllConnections()
      await new Promise(closed => http.close(closed))
    },
  }
}

async function openPagesAndServices(http: Server, { port, isBundled, ...options }: HostOptions) {
  const storageFolder = resolve(options.storageFolder ?? '.host')
  await mkdir(storageFolder, { recursive: true })
  const answerFromBundle = isBundled ? await bundlePages([hostAroundPage()]) : () => false
  const pages = await createPages({
    ...shared,
    ...(isBundled && { optimizeDeps: { noDiscovery: true } }),
    plugins: [...(shared.plugins ?? []), hostAroundPage(), hotStyles()],
    configFile: false,
    logLevel: 'warn',
    cacheDir: `.cache/host-${port}`,
    server: {
      middlewareMode: true,
      hmr: { server: http },
      ws: undefined,
      watch: isBundled ? null : undefined,
    },
    appType: 'mpa',
  })

  const routes: { prefix: string; answer: Parameters<HostServer['route']>[1] }[] = []
  const sockets: { prefix: string; open: Parameters<HostServer['socket']>[1] }[] = []
  const endings = await Promise.all(
    services.map(service =>
      service({
        http,
        storageFolder,
        route: (prefix, answer) => routes.push({ prefix, answer }),
        socket: (prefix, open) => sockets.push({ prefix, open }),
      }),
    ),
  )

  http.on('upgrade', (request, socket, head) => {
    const path = request.url ?? '/'
    sockets.find(each => path.startsWith(each.prefix))?.open(request, socket, head)
  })

  return {
    async answer(request: IncomingMessage, response: ServerResponse) {
      const path = request.url ?? '/'
      if (path === '/') {
        response.writeHead(302, { location: '/devhost/' }).end()
        return
      }
      const route = routes.find(each => path.startsWith(each.prefix))
      if (!route) return answerFromBundle(request, response) || pages.middlewares(request, response)
      try {
        await route.answer(request, response)
      } catch (error) {
        console.error(`[devhost] ${request.method} ${path.split('?')[0]}`, error)
        if (!response.headersSent) response.writeHead(500)
        response.end()
      }
    },
    async close() {
      for (const end of endings) await end()
      await pages.close()
    },
  }
}

/** Lets the simulated app prepare a page that it shows in a frame, ahead of the page's own scripts. */
function hostAroundPage(): Plugin {
  return {
    name: 'host-around-page',
    transformIndexHtml: (_html, { server }) => [
      {
        tag: 'script',
        children: 'parent !== window && parent.prepareFrame?.(window)',
        injectTo: 'head-prepend',
      },
      ...(server ? [{ tag: 'script', attrs: { type: 'module', src: '/devhost/hotStyles.ts' } }] : []),
      // Without it browsers ask for an icon, and log that there is none.
      { tag: 'link', attrs: { rel: 'icon', href: 'data:,' } },
    ],
  }
}

/**
 * Replaces an edited style sheet in open pages, which add it as text (`?inline`); Vite would reload them. `hotStyles.ts`
 * does it in the page.
 */
function hotStyles(): Plugin {
  const texts = new Map<string, string>()
  return {
    name: 'hot-styles',
    enforce: 'post',
    transform(code, id) {
      if (id.endsWith('.css?inline')) texts.set(id, JSON.parse(code.replace(/^export default /, '')))
    },
    async hotUpdate({ file, modules }) {
      const isText = modules.length > 0 && modules.every(({ id }) => id?.endsWith('.css?inline'))
      if (!file.endsWith('.css') || !isText) return
      for (const { id, url } of modules) {
        const before = texts.get(id!)
        await this.environment.transformRequest(url)
        this.environment.hot.send('hot-styles', { before, after: texts.get(id!) })
      }
      return []
    },
  }
}
