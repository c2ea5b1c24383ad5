import { fileURLToPath } from 'node:url'
import { build, type Plugin } from 'vite'
import { PAGES_WITH_BRIDGE } from './pages.ts'

const SOURCE = fileURLToPath(new URL('../src/bridge/pageSdk.ts', import.meta.url))

/** Puts the bridge object into the head of each page that needs it, as a classic script ahead of the page's own. */
export function bridgeInHead(): Plugin {
  return {
    name: 'bridge-in-head',
    transformIndexHtml: {
      order: 'pre',
      async handler(_html, { path }) {
        if (!PAGES_WITH_BRIDGE.some(page => path.endsWith(`/${page}.html`))) return
        // At the end of the head: browsers need not look for the page's encoding beyond its first 1024 bytes.
        return [{ tag: 'script', children: await bundleAsClassicScript(), injectTo: 'head' }]
      },
    },
  }
}

async function bundleAsClassicScript(): Promise<string> {
  const result = await build({
    configFile: false,
    logLevel: 'warn',
    build: {
      write: false,
      target: ['chrome100', 'safari15.4'],
      lib: { entry: SOURCE, formats: ['iife'], name: 'orvikPageBridge' },
    },
  })
  const output = Array.isArray(result) ? result[0] : result
  if (!('output' in output)) throw new Error('The bridge script was not built.')
  return output.output[0].code
}
