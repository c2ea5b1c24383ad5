import { type Figure, median, openBenchPage, type Stage, threadTimer } from '../scripts/measure.ts'
import type { BenchCanvas, Side } from './gridCanvasPage.tsx'

type BenchWindow = Window & { canvas: BenchCanvas }

const ROWS = 20_000
const ROUNDS = 15
const SIDES = ['ours', 'bare'] as const

let opened: ReturnType<typeof openPage> | undefined

async function openPage(stage: Stage) {
  const page = await openBenchPage(stage, { width: 1400, height: 1600 })
  await page.evaluate(
    async ([address, rows]) => {
      const module = (await import(address)) as typeof import('./gridCanvasPage.tsx')
      Object.assign(window, { canvas: await module.openBenchCanvas(rows) })
    },
    ['/bench/gridCanvasPage.tsx', ROWS] as const,
  )
  return { page, timeOf: await threadTimer(page) }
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
