import { spawnSync } from 'node:child_process'
import { existsSync, readdirSync, readFileSync } from 'node:fs'
import { dirname, join } from 'node:path/posix'
import { type Imports, importFaults } from './layers.ts'
import { keysAskedFor, LANGUAGES, type Texts, textFaults } from './texts.ts'

// Tests and measurements may use what they need from any layer.
const sources = ['src', 'devhost', 'scripts', 'bench']
  .flatMap(filesIn)
  .filter(file => /\.[cm]?tsx?$/.test(file) && !/\.(test|bench)\./.test(file))
const tools = [run('biome', 'check', '--error-on-warnings'), run('tsc')]
const faults = [
  ...importFaults(readImports()),
  ...textFaults(readTexts(), readAskedKeys()),
  ...undeclaredTexts(),
  ...costlySiblings(),
  ...unsupportedStyles(),
  ...sameNames(),
]
for (const fault of faults) console.error(fault)
process.exit(faults.length || tools.includes(false) ? 1 : 0)

function run(tool: string, ...options: string[]): boolean {
  return (
    spawnSync(join('node_modules/.bin', tool), options, {
      stdio: 'inherit',
      shell: process.platform === 'win32',
    }).status === 0
  )
}

function filesIn(folder: string): string[] {
  return readdirSync(folder, { recursive: true, encoding: 'utf8' }).map(file =>
    join(folder, file.replaceAll('\\', '/')),
  )
}

function readImports(): Imports {
  return new Map(sources.map(file => [file, importsOf(file)]))
}

function importsOf(file: string): string[] {
  const paths = readFileSync(file, 'utf8').matchAll(/(?:\bfrom\s*|\bimport\s*\(?\s*)'(\.[^'?]*)/g)
  return [...paths].map(match => join(dirname(file), match[1])).flatMap(path => resolveSource(path) ?? [])
}

function resolveSource(path: string): string | undefined {
  return [path, `${path}.ts`, `${path}.tsx`, `${path}/index.ts`].find(
    file => /\.[cm]?tsx?$/.test(file) && existsSync(file),
  )
}

/** The text tables, wherever they lie: `texts/LANGUAGE/AREA.json` or a feature's `texts/LANGUAGE.json`. */
function readTexts(): Record<string, Texts> {
  const files = filesIn('src/rizi3').filter(file => file.endsWith('.json'))
  const tablesOf = (language: string) => files.filter(file => file.includes(`/texts/${language}`))
  const read = (file: string) => JSON.parse(readFileSync(file, 'utf8')) as Texts
  return Object.fromEntries(
    LANGUAGES.map(language => [language, Object.assign({}, ...tablesOf(language).map(read))]),
  )
}

/** TypeScript knows the keys of a feature's texts from a file beside them. */
function undeclaredTexts(): string[] {
  const folders = filesIn('src/rizi3')
    .filter(file => file.endsWith('/texts/en.json'))
    .map(dirname)
  return folders
    .filter(folder => !existsSync(join(folder, 'keys.ts')))
    .map(
      folder =>
        `${folder}/keys.ts is missing: it declares the keys of en.json, as in src/rizi3/tools/links/texts`,
    )
}

function readAskedKeys(): Map<string, string> {
  const asked = new Map<string, string>()
  for (const file of sources) {
    if (!file.startsWith('src/rizi3/')) continue
    for (const key of keysAskedFor(readFileSync(file, 'utf8'))) asked.set(key, file)
  }
  return asked
}

/** Behind a sibling without a class, a browser restyles every element of that kind in the memo with each new line. */
function costlySiblings(): string[] {
  return filesIn('src/rizi3')
    .filter(file => file.endsWith('.css'))
    .flatMap(file =>
      [...readFileSync(file, 'utf8').matchAll(/^.*?([^\s]+) [+~] .*[{,]$/gm)]
        .filter(([, sibling]) => !/[.#[]/.test(sibling))
        .map(([selector]) => `${file}: name a class or an attribute before the "+" or "~" of ${selector}`),
    )
}

/** Properties and units that the oldest web views ignore, and the build doesn't lower. */
function unsupportedStyles(): string[] {
  const unsupported = /^ *(?:translate|rotate|scale):.*|^.*(?:\d[dls]v[hw]|\bsubgrid)\b.*/gm
  return filesIn('src')
    .filter(file => file.endsWith('.css'))
    .flatMap(file =>
      (readFileSync(file, 'utf8').match(unsupported) ?? []).map(
        line => `${file}: the oldest web views ignore "${line.trim()}"`,
      ),
    )
}

/** Most Macs and Windows machines take names that differ in case for the same file, and lose one of them. */
function sameNames(): string[] {
  const files = new Map<string, string>()
  return ['src', 'devhost', 'scripts', 'bench', 'docs'].flatMap(filesIn).flatMap(file => {
    const other = files.get(file.toLowerCase())
    files.set(file.toLowerCase(), file)
    return other ? `${file}: ${other} has the same name on most Macs and Windows machines` : []
  })
}
