/**
 * The layers of the code, lowest first. A file may import from its own layer and from those below it.
 * Folders on one line are one layer.
 */
const LAYERS: readonly (readonly string[])[] = [
  ['src/common'],
  ['src/bridge'],
  ['src/rizi3/texts'],
  ['src/rizi3/shell'],
  // Below everything that needs a browser: the simulated server runs the engine in plain Node.
  ['src/rizi3/grid/core'],
  ['src/rizi3/ui'],
  ['src/rizi3/editing'],
  ['src/rizi3/collab', 'src/rizi3/kits'],
  ['src/rizi3/blocks'],
  ['src/rizi3/tables', 'src/rizi3/grid/ui', 'src/rizi3/grid/host', 'src/rizi3/recording'],
  ['src/rizi3/tools'],
  ['src/rizi3/comments', 'src/rizi3/diff'],
  ['src/rizi3/grid/page'],
  ['src/rizi3/app'],
  ['src/memo2', 'src/rich_note', 'src/email', 'src/pdf_viewer'],
  ['devhost', 'scripts', 'bench', 'src/rizi3/testing'],
]

/** The small pages stand alone: none of them may use the document editor or each other. */
const PAGES_ALONE = ['src/memo2', 'src/rich_note', 'src/email', 'src/pdf_viewer']

const GRID_ENGINE = 'src/rizi3/grid/core/'

/** What others may use of the engine of database grids, and what memos load of it before they show a database. */
const OPEN_PARTS = ['index.ts', 'runtime.ts', 'identity/', 'recovery/recoverySource.ts'].map(
  part => GRID_ENGINE + part,
)

/** For each file the files that it imports, all as paths from the project's folder. */
export type Imports = ReadonlyMap<string, readonly string[]>

/** What is wrong with the way files import each other, a sentence for each fault. */
export function importFaults(imports: Imports): string[] {
  return [...importsPointingUp(imports), ...circle(imports)]
}

function importsPointingUp(imports: Imports): string[] {
  const faults: string[] = []
  for (const [file, targets] of imports) {
    const from = layerOf(file)
    if (from === undefined) {
      faults.push(`${file} is in no layer of scripts/layers.ts`)
      continue
    }
    for (const target of targets) {
      const to = layerOf(target)
      if (to === undefined || to > from) faults.push(`${file} imports upwards: ${target}`)
      else if (leavesItsPage(file, target)) faults.push(`${file} reaches into another page: ${target}`)
      else if (reachesIntoEngine(file, target)) {
        faults.push(`${file} imports ${target}: let ${GRID_ENGINE}index.ts export what it needs`)
      }
    }
  }
  return faults
}

function layerOf(file: string): number | undefined {
  const isSetting = !file.includes('/')
  if (isSetting) return LAYERS.length - 1
  const layer = LAYERS.findIndex(folders => folders.some(folder => file.startsWith(`${folder}/`)))
  return layer < 0 ? undefined : layer
}

function leavesItsPage(file: string, target: string): boolean {
  const page = PAGES_ALONE.find(folder => file.startsWith(`${folder}/`))
  if (!page || target.startsWith(`${page}/`)) return false
  return !target.startsWith('src/common/') && !target.startsWith('src/bridge/')
}

function reachesIntoEngine(file: string, target: string): boolean {
  const isOutside = !file.startsWith(GRID_ENGINE) && layerOf(file) !== LAYERS.length - 1
  const isTest = /\.test\.tsx?$|\/testing\//.test(file)
  return (
    isOutside &&
    !isTest &&
    target.startsWith(GRID_ENGINE) &&
    !OPEN_PARTS.some(part => target.startsWith(part))
  )
}

/** The shortest circle found, file by file. Circles that lead through several layers also import upwards somewhere, which is reported. */
function circle(imports: Imports): string[] {
  const found: string[][] = []
  const seen = new Set<string>()

  function follow(file: string, path: readonly string[]) {
    if (path.includes(file)) found.push([...path.slice(path.indexOf(file)), file])
    if (seen.has(file)) return
    seen.add(file)
    for (const target of imports.get(file) ?? []) {
      if (layerOf(target) === layerOf(file)) follow(target, [...path, file])
    }
  }

  for (const file of imports.keys()) follow(file, [])
  const [shortest] = found.sort((a, b) => a.length - b.length)
  return shortest ? [`Imports run in a circle: ${shortest.join(' → ')}`] : []
}
