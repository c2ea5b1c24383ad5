import { readdirSync, readFileSync } from 'node:fs'
import { fileURLToPath } from 'node:url'

const SOURCES = ['src', 'bench', 'devhost/client', 'devhost/controls', 'devhost/hostSide'].map(folder =>
  fileURLToPath(new URL(`../${folder}/`, import.meta.url)),
)
/** What runs in a browser: no measurements, and of the tests only those that run there. */
const RUNS_IN_NODE = /(?<!\.browser)\.(test|bench)\./
const IMPORT =
  /^(?:import|export) (?!type )(?:[^'"=(]* from )?'([^'.?][^'?]*)'$|\bimport\('([^'.?][^'?]*)'\)/gm

/**
 * Every library that the pages and their browser tests import. Vite gets them ready before it serves the first page: one
 * that it finds later makes it load all pages anew, under whoever writes in them and under running tests.
 */
export function importedLibraries(): string[] {
  const files = SOURCES.flatMap(folder =>
    readdirSync(folder, { recursive: true, encoding: 'utf8' }).map(file => folder + file),
  )
  const libraries = files
    .filter(file => /\.tsx?$/.test(file) && !RUNS_IN_NODE.test(file))
    .flatMap(file => [...readFileSync(file, 'utf8').matchAll(IMPORT)])
    .map(match => match[1] ?? match[2])
    .filter(library => !/^(node:|vite)|\.css$/.test(library))
  return [...new Set(libraries)].sort()
}
