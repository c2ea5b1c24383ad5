import { fileURLToPath } from 'node:url'
import legacy from '@vitejs/plugin-legacy'
import react from '@vitejs/plugin-react'
import type { InlineConfig, Plugin, UserConfig } from 'vite'
import settings from './package.json' with { type: 'json' }
import { bridgeInHead } from './scripts/bridgeInHead.ts'
import { importedLibraries } from './scripts/libraries.ts'
import type { PageName } from './scripts/pages.ts'
import { pdfData } from './scripts/pdfData.ts'

const OLDEST_WEB_VIEWS = ['chrome >= 100', 'safari >= 15.4', 'ios >= 15.4']

/**
 * What these web views lack of the language's built-ins, as far as the document editor or a library may use it.
 * Babel's own search goes by method names alone and brings three times as much.
 */
const POLYFILLS = [
  ...['to-sorted', 'to-reversed', 'to-spliced', 'with'].map(name => `es.array.${name}`),
  ...['to-sorted', 'to-reversed', 'with'].map(name => `es.typed-array.${name}`),
  ...[
    'constructor',
    'drop',
    'every',
    'filter',
    'find',
    'flat-map',
    'for-each',
    'map',
    'reduce',
    'some',
    'take',
  ]
    .concat('to-array')
    .map(name => `es.iterator.${name}`),
  ...['difference', 'intersection', 'is-disjoint-from', 'is-subset-of', 'is-superset-of', 'union'].map(
    name => `es.set.${name}.v2`,
  ),
  'es.map.group-by',
  'es.object.group-by',
  'es.promise.with-resolvers',
]

/** What every page shares, built or served by the development host. */
export const shared: UserConfig = {
  root: fileURLToPath(new URL('.', import.meta.url)),
  base: './',
  cacheDir: '.cache/vite',
  define: { 'import.meta.env.VITE_VERSION': JSON.stringify(settings.version) },
  plugins: [react(), bridgeInHead(), pdfData()],
  optimizeDeps: { include: importedLibraries() },
}

/**
 * How one page is built. Browsers refuse module scripts from a file address: the small pages become one classic
 * script each; the document editor keeps its lazy chunks through the legacy module loader.
 */
export function pageConfig(page: PageName): InlineConfig {
  const isEditor = page === 'index'
  return {
    ...shared,
    configFile: false,
    logLevel: 'warn',
    define: { ...shared.define, 'import.meta.env.VITE_BUILD_TIME': JSON.stringify(new Date().toISOString()) },
    plugins: [
      ...(shared.plugins ?? []),
      ...(isEditor
        ? [legacy({ targets: OLDEST_WEB_VIEWS, renderModernChunks: false, polyfills: POLYFILLS })]
        : []),
      withoutLookBehind(),
      openFromFiles(),
      keepLookBehindProbe(),
    ],
    build: {
      outDir: 'dist',
      emptyOutDir: false,
      assetsDir: `assets/${page}`,
      target: isEditor ? undefined : ['chrome100', 'safari15.4'],
      // The legacy plugin would choose Chrome 61, for which `-webkit-user-select` is left out.
      cssTarget: ['chrome100', 'safari15.4'],
      chunkSizeWarningLimit: 5000,
      rolldownOptions: {
        input: `${page}.html`,
        output: isEditor ? {} : { format: 'iife', codeSplitting: false },
        // Libraries ask for `import.meta` only outside the browser, and the one with `eval` is left out.
        checks: { emptyImportMeta: false, pluginTimings: false, eval: false },
      },
    },
  }
}

/**
 * Marked asks at run time whether the browser knows look-behind, which Safari does since 16.4. The minifier takes the
 * answer to be yes, and the page doesn't start where it is no.
 */
function keepLookBehindProbe(): Plugin {
  const probe = 'new RegExp("(?<=1)(?<!1)")'
  return {
    name: 'keep-look-behind-probe',
    transform(code, id) {
      if (id.includes('/marked/') && code.includes(probe))
        return { code: code.replace(`!!${probe}`, ` ${probe}.test("")||!0`), map: null }
    },
  }
}

/**
 * Takes look-behinds out of Mermaid: before Safari 16.4 a single one keeps all diagrams from loading. Without them, long
 * labels break in a few more places.
 */
function withoutLookBehind(): Plugin {
  const group = /\(\?<[=!](?:\\.|\[(?:\\.|[^\]\\])*\]|[^()[\]\\])*\)/g
  return {
    name: 'without-look-behind',
    transform: {
      filter: { id: /@mermaid-js/ },
      handler: code => (code.includes('(?<') ? { code: code.replace(group, '(?:)'), map: null } : null),
    },
  }
}

/** Makes a built page's HTML fit for a file address, where module scripts and `crossorigin` are refused. */
function openFromFiles(): Plugin {
  return {
    name: 'open-from-files',
    enforce: 'post',
    transformIndexHtml: {
      order: 'post',
      handler: html => html.replaceAll('type="module" crossorigin', 'defer').replaceAll(' crossorigin', ''),
    },
  }
}

export default shared
