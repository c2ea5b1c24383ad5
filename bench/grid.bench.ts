import { type Figure, median, openBenchPage, ratio, type Stage, threadTimer } from '../scripts/measure.ts'

const EDITS = 80

const tables = new Map<number, ReturnType<typeof openTable>>()

async function openTable(rows: number, stage: Stage) {
  const { page, module } = await openBenchPage<typeof import('./gridBenchPage.ts')>(stage, 'gridBenchPage.ts')
  return { page, table: await module.evaluateHandle((bench, rows) => bench.openBenchTable(rows), rows) }
}

function tableOf(rows: number, stage: Stage) {
  const opened = tables.get(rows) ?? openTable(rows, stage)
  tables.set(rows, opened)
  return opened
}

/** What one edit takes in a table, and what the browser's storage does of it. */
interface EditWork {
  edit: number
  storage: number
}

/** How long the page is busy with one edit, from the key press until the server's answer is worked in. */
async function workOfEdit(rows: number, stage: Stage): Promise<EditWork> {
  const { page, table } = await tableOf(rows, stage)
  const timeOf = await threadTimer(page)
  const times = { edit: [] as number[], serve: [] as number[], store: [] as number[] }
  for (let round = 0; round < EDITS; round++)
    for (const part of ['edit', 'serve', 'store'] as const) {
      const work = () => table.evaluate((table, [part, round]) => table[part](round), [part, round] as const)
      times[part].push(await timeOf(work))
    }
  const later = (part: keyof typeof times) => median(times[part].slice(EDITS / 2))
  return { edit: later('edit') - later('serve'), storage: later('store') }
}

function storageFigure(name: string, limit: number, measure: 'append' | 'paste' | 'opening'): Figure {
  return {
    name,
    limit,
    async measure(stage) {
      const { table } = await tableOf(20_000, stage)
      const times = await table.evaluate((table, measure) => table[measure](), measure)
      return ratio(times.whole, times.bare)
    },
  }
}

/** A table of 20,000 rows and 12 columns, against the browser's bare object store. */
export const figures: Figure[] = [
  {
    name: 'grid-edit',
    limit: 8,
    async measure(stage) {
      const { edit, storage } = await workOfEdit(20_000, stage)
      return edit / storage
    },
  },
  {
    name: 'grid-edit-growth',
    limit: 2,
    measure: async stage => (await workOfEdit(20_000, stage)).edit / (await workOfEdit(1000, stage)).edit,
  },
  storageFigure('grid-journal-append', 5, 'append'),
  storageFigure('grid-paste', 5, 'paste'),
  storageFigure('grid-opening', 2, 'opening'),
]
