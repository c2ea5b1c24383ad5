import { mkdtemp, readdir, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { chromium } from 'playwright'
import { startHost } from '../devhost/server.ts'
import { launchOptions } from './browser.mjs'
import type { Figure } from './measure.ts'

// Figures stand in bench/, in files named *.bench.ts that export `figures`.
const wanted = process.argv.slice(2)
const files = (await Promise.all(['bench'].map(benchFilesIn))).flat().sort()
const all = (await Promise.all(files.map(figuresOf))).flat()
const figures = wanted.length ? all.filter(({ name }) => wanted.includes(name)) : all
if (figures.length < wanted.length) {
  console.error(
    `Not all of these are figures: ${wanted.join(', ')}. There are: ${all.map(figure => figure.name).join(', ')}`,
  )
  process.exit(1)
}

const storageFolder = await mkdtemp(join(tmpdir(), 'pages-bench-'))
const host = await startHost({ port: 0, storageFolder })
const browser = await chromium.launch(launchOptions())
let missed = false
for (const { name, limit, unit = '', measure } of figures) {
  const figure = await measure({ browser, hostUrl: host.url })
  if (!(figure <= limit)) missed = true
  console.log(`${name}  ${figure.toFixed(2)}${unit}  ${limit}${unit}${figure <= limit ? '' : '  MISSED'}`)
}
await browser.close()
await host.close()
await rm(storageFolder, { recursive: true, force: true })
process.exit(missed ? 1 : 0)

async function benchFilesIn(folder: string): Promise<string[]> {
  const files = await readdir(folder, { recursive: true })
  return files.filter(file => file.endsWith('.bench.ts')).map(file => join(folder, file))
}

async function figuresOf(file: string): Promise<Figure[]> {
  const module = (await import(pathToFileURL(file).href)) as { figures: Figure[] }
  return module.figures
}
