import { gzipSync } from 'node:zlib'
import { build, type Rollup } from 'vite'
import { pageConfig } from '../vite.config.ts'

// Prints how much script a plain memo loads before it shows, libraries and polyfills included, in bytes as it travels.
const config = pageConfig('index')
const built = await build({ ...config, build: { ...config.build, write: false } })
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
console.log([...loaded].reduce((size, { code }) => size + gzipSync(code).length, 0))
