import { type Figure, median, openBenchPage, type Stage, threadTimer } from '../scripts/measure.ts'
import type { BenchTable, Times } from './gridBenchPage.ts'

type BenchWindow = Window & { table: BenchTable }

const EDITS = 80

const tables = new Map<number, ReturnType<typeof openTable>>()

async function openTable(rows: number, stage: Stage) {
  const page = await openBenchPage(stage)
  await page.evaluate(
    async ([address, rows]) => {
      const module = (await import(address)) as typeof import('./gridBenchPage.ts')
      Object.assign(window, { table: await module.openBenchTable(rows) })
    },
    ['/bench/gridBenchPage.ts', rows] as const,
  )
  return page
}

function tableOf(rows: number, stage: Stage) {
  const page = tables.get(rows) ?? openTable(rows, stage)
  tables.set(rows, page)
  return page
}

/** What one edit takes in a table, and what the browser's storage does of it. */
interface EditWork {
  edit: number
  storage: number
}

/** How long the page is busy with one edit, from the key press until the server's answer is worked in. */
async function workOfEdit(rows: number, stage: Stage): Promise<EditWork> {
  const page = await tableOf(rows, stage)
  const timeOf = await threadTimer(page)
  const times = { edit: [] as number[], serve: [] as number[], store: [] as number[] }
  for (let round = 0; round < EDITS; round++)
    for (const part of ['edit', 'serve', 'store'] as const) {
      const work = () =>
        page.evaluate(([name, place]) => (window as unknown as BenchWindow).table[name](place), [
          part,
          round,
        ] as const)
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
      const page = await tableOf(20_000, stage)
      const times: Times = await page.evaluate(
        kind => (window as unknown as BenchWindow).table[kind](),
        measure,
      )
      return median(times.whole) / median(times.bare)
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
