import { type Figure, median, openBenchPage } from '../scripts/measure.ts'

/** Two versions of 1,000 paragraphs, every tenth changed. */
export const figures: Figure[] = [
  {
    name: 'diff-versions',
    limit: 100,
    unit: ' ms',
    async measure(stage) {
      const { module } = await openBenchPage<typeof import('./diffBenchPage.ts')>(stage, 'diffBenchPage.ts')
      return median(await module.evaluate(bench => bench.measureDiff()))
    },
  },
]
