import type { Page } from 'playwright'
import { type Figure, median, type Stage } from '../scripts/measure.ts'
import type { BenchCanvas, openBenchCanvas, Side } from './gridCanvasPage.tsx'

type BenchWindow = Window & { canvas: BenchCanvas }

const ROWS = 20_000
const ROUNDS = 15
const SIDES = ['ours', 'bare'] as const

let opened: ReturnType<typeof openPage> | undefined

async function openPage({ browser, hostUrl }: Stage) {
  const page = await browser.newPage({ viewport: { width: 1400, height: 1600 } })
  await page.goto(`${hostUrl}devhost/controls/`)
  await page.evaluate(async rows => {
    const address = '/bench/gridCanvasPage.tsx'
    const module = (await import(/* @vite-ignore */ address)) as { openBenchCanvas: typeof openBenchCanvas }
    Object.assign(window, { canvas: await module.openBenchCanvas(rows) })
  }, ROWS)
  return { page, timeOf: await threadTimer(page) }
}

/** Measures how long the page itself works: the time that other programs take from it doesn't count. */
async function threadTimer(page: Page) {
  const browser = await page.context().newCDPSession(page)
  await browser.send('Performance.enable', { timeDomain: 'threadTicks' })
  const timeWorked = async () => {
    const { metrics } = await browser.send('Performance.getMetrics')
    const read = (name: string) => metrics.find(metric => metric.name === name)!.value
    return (read('TaskDuration') - read('DevToolsCommandDuration')) * 1000
  }
  return async (work: () => Promise<unknown>) => {
    const start = await timeWorked()
    await work()
    return (await timeWorked()) - start
  }
}

/** Our work in relation to that of the widget alone, round by round in turn. */
async function compare(stage: Stage, kind: 'scroll' | 'commit'): Promise<number> {
  opened ??= openPage(stage)
  const { page, timeOf } = await opened
  const times: Record<Side, number[]> = { ours: [], bare: [] }
  for (let round = 0; round < ROUNDS; round++) {
    if (kind === 'commit') {
      await page.evaluate(each => (window as unknown as BenchWindow).canvas.type(each), round)
    }
    for (const side of SIDES) {
      const run = () =>
        page.evaluate(([what, where, each]) => (window as unknown as BenchWindow).canvas[what](where, each), [
          kind,
          side,
          round,
        ] as const)
      times[side].push(await timeOf(run))
    }
  }
  if (kind === 'commit') {
    const edited = await page.evaluate(() => (window as unknown as BenchWindow).canvas.edited())
    if (edited !== ROUNDS) throw new Error(`${edited} cells were edited instead of ${ROUNDS}`)
  }
  for (const side of kind === 'scroll' ? SIDES : []) {
    const isScrolled = await page.evaluate(
      which => (window as unknown as BenchWindow).canvas.isScrolled(which),
      side,
    )
    if (!isScrolled) throw new Error(`Nothing was scrolled: ${side}`)
  }
  return median(times.ours) / median(times.bare)
}

/** 20,000 rows of the demo's columns and two more formulas, against the widget alone with the same columns. */
export const figures: Figure[] = [
  { name: 'grid-commit-against-widget', limit: 2, measure: stage => compare(stage, 'commit') },
  { name: 'grid-scroll-against-widget', limit: 1.3, measure: stage => compare(stage, 'scroll') },
]
