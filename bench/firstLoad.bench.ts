import { gzipSync } from 'node:zlib'
import { build, type Rollup } from 'vite'
import type { Figure } from '../scripts/measure.ts'
import { shared } from '../vite.config.ts'

/** How much script a plain memo loads before it shows, in kB as it travels. */
async function firstLoad(external: (module: string) => boolean): Promise<number> {
  const result = (await build({
    ...shared,
    configFile: false,
    logLevel: 'error',
    build: { write: false, rolldownOptions: { input: 'src/rizi3/app/main.tsx', external } },
  })) as Rollup.RollupOutput
  const chunks = new Map(result.output.map(file => [file.fileName, file]))
  const loaded = new Set<string>()
  const load = (name: string) => {
    const chunk = chunks.get(name)
    if (chunk?.type !== 'chunk' || loaded.has(name)) return
    loaded.add(name)
    chunk.imports.forEach(load)
  }
  for (const file of result.output) if (file.type === 'chunk' && file.isEntry) load(file.fileName)
  const code = [...loaded].map(name => (chunks.get(name) as Rollup.OutputChunk).code).join('')
  return gzipSync(code).length / 1000
}

const isLibrary = (module: string) => !/^[./\0]|^[a-z]:[\\/]/i.test(module) || module.includes('node_modules')

export const figures: Figure[] = [
  { name: 'memo-own-code', limit: 120, unit: ' kB', measure: () => firstLoad(isLibrary) },
  {
    name: 'memo-libraries',
    limit: 400,
    unit: ' kB',
    measure: async () => (await firstLoad(() => false)) - (await firstLoad(isLibrary)),
  },
]
