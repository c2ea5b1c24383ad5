import { type Figure, median, type Stage } from '../scripts/measure.ts'
import type { measureTables, TableTimes } from './tablesBenchPage.ts'

/** One run serves every figure of it. */
let run: ReturnType<typeof measureTables> | undefined

async function measureOnce({ browser, hostUrl }: Stage) {
  const page = await browser.newPage({ viewport: { width: 1440, height: 900 } })
  await page.goto(`${hostUrl}devhost/controls/`)
  return page.evaluate(async () => {
    const address = '/bench/tablesBenchPage.ts'
    const module = (await import(/* @vite-ignore */ address)) as { measureTables: typeof measureTables }
    return module.measureTables()
  })
}

function figure(name: string, limit: number, read: (times: TableTimes) => number, unit?: string): Figure {
  return {
    name,
    limit,
    unit,
    async measure(stage) {
      run ??= measureOnce(stage)
      return read(await run)
    },
  }
}

/** The largest table, with its handles, against Tiptap's bare table over the same memo. */
export const figures: Figure[] = [
  figure('table-keystroke', 1.5, ({ typing, bareTyping }) => median(typing) / median(bareTyping)),
  figure('table-pointer', 16, ({ pointing }) => median(pointing), ' ms'),
  figure('table-border-drag', 1.5, ({ dragging, bareLayout }) => median(dragging) / median(bareLayout)),
]
