import { type Figure, openBenchPage, ratio, type Stage, threadTimer } from '../scripts/measure.ts'
import type { Side } from './gridCanvasPage.tsx'

const ROWS = 20_000
const ROUNDS = 45
const SIDES = ['ours', 'bare'] as const

let opened: ReturnType<typeof openPage> | undefined

async function openPage(stage: Stage) {
  const viewport = { width: 1400, height: 1600 }
  const { page, module } = await openBenchPage<typeof import('./gridCanvasPage.tsx')>(
    stage,
    'gridCanvasPage.tsx',
    viewport,
  )
  const canvas = await module.evaluateHandle((bench, rows) => bench.openBenchCanvas(rows), ROWS)
  return { canvas, timeOf: await threadTimer(page) }
}

/** Our work in relation to that of the widget alone, round by round in turn. */
async function compare(stage: Stage, kind: 'scroll' | 'commit'): Promise<number> {
  opened ??= openPage(stage)
  const { canvas, timeOf } = await opened
  const times: Record<Side, number[]> = { ours: [], bare: [] }
  for (let round = 0; round < ROUNDS; round++) {
    if (kind === 'commit') await canvas.evaluate((canvas, round) => canvas.type(round), round)
    for (const side of SIDES) {
      const run = () =>
        canvas.evaluate((canvas, [kind, side, round]) => canvas[kind](side, round), [
          kind,
          side,
          round,
        ] as const)
      times[side].push(await timeOf(run))
    }
  }
  if (kind === 'commit') {
    const edited = await canvas.evaluate(canvas => canvas.edited())
    if (edited !== ROUNDS) throw new Error(`${edited} cells were edited instead of ${ROUNDS}`)
  }
  for (const side of kind === 'scroll' ? SIDES : []) {
    const isScrolled = await canvas.evaluate((canvas, side) => canvas.isScrolled(side), side)
    if (!isScrolled) throw new Error(`Nothing was scrolled: ${side}`)
  }
  return ratio(times.ours, times.bare)
}

/** 20,000 rows of the demo's columns and two more formulas, against the widget alone with the same columns. */
export const figures: Figure[] = [
  { name: 'grid-commit-against-widget', limit: 2, measure: stage => compare(stage, 'commit') },
  { name: 'grid-scroll-against-widget', limit: 1.3, measure: stage => compare(stage, 'scroll') },
]
