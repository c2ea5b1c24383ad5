import { gzipSync } from 'node:zlib'
import { build, type Rollup } from 'vite'
import type { Figure } from '../scripts/measure.ts'
import { pageConfig } from '../vite.config.ts'

/** How much script a plain memo loads before it shows, libraries and polyfills included, in kB as it travels. */
async function firstLoad(): Promise<number> {
  const config = pageConfig('index')
  // The development host has set it to "development", which would bring the development build of React.
  const { NODE_ENV } = process.env
  process.env.NODE_ENV = 'production'
  const built = await build({ ...config, build: { ...config.build, write: false } })
  process.env.NODE_ENV = NODE_ENV
  const chunks = ([built].flat() as Rollup.RollupOutput[])
    .flatMap(({ output }) => output)
    .filter(file => file.type === 'chunk')
  const loaded = new Set<Rollup.OutputChunk>()
  const load = (chunk?: Rollup.OutputChunk) => {
    if (!chunk || loaded.has(chunk)) return
    loaded.add(chunk)
    for (const name of chunk.imports) load(chunks.find(({ fileName }) => fileName === name))
  }
  for (const chunk of chunks) if (chunk.isEntry) load(chunk)
  return [...loaded].reduce((size, { code }) => size + gzipSync(code).length, 0) / 1000
}

export const figures: Figure[] = [{ name: 'memo-first-load', limit: 540, unit: ' kB', measure: firstLoad }]
