import { readdirSync, readFileSync } from 'node:fs'
import { createRequire } from 'node:module'
import { dirname, join } from 'node:path'
import type { Plugin } from 'vite'

/** Where the PDF page finds its data files, seen from its HTML file. */
const FOLDER = 'assets/pdf_viewer/data'

const LIBRARY = dirname(createRequire(import.meta.url).resolve('pdfjs-dist/package.json'))
const DATA_FILE = /\.(bcmap|pfb|ttf|wasm)$/
/** Scripts in documents don't run here, and colour profiles load another way. */
const UNUSED = /^(quickjs|qcms)/

/**
 * Offers the PDF library's encodings, fonts and picture decoders as small scripts, one for each file: a page opened
 * from a file address may load scripts, but not read files.
 */
export function pdfData(): Plugin {
  return {
    name: 'pdf-data',
    // The HTML file tells the page; it joins the bundle late.
    enforce: 'post',
    configureServer(server) {
      server.middlewares.use(`/${FOLDER}`, (request, response, next) => {
        const script = dataScripts().find(each => `/${each.name}` === request.url)
        if (!script) return next()
        response.setHeader('content-type', 'text/javascript')
        response.end(script.source())
      })
    },
    generateBundle(_options, bundle) {
      if (!('pdf_viewer.html' in bundle)) return
      for (const { name, source } of dataScripts()) {
        this.emitFile({ type: 'asset', fileName: `${FOLDER}/${name}`, source: source() })
      }
    },
  }
}

function dataScripts() {
  return ['cmaps', 'standard_fonts', 'wasm'].flatMap(folder =>
    readdirSync(join(LIBRARY, folder))
      .filter(file => DATA_FILE.test(file) && !UNUSED.test(file))
      .map(file => ({
        name: `${file}.js`,
        source: () => `receivePdfData('${file}', '${readFileSync(join(LIBRARY, folder, file), 'base64')}')`,
      })),
  )
}
