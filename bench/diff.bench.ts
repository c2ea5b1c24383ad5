import { type Figure, median, openBenchPage } from '../scripts/measure.ts'

/** Two versions of 1,000 paragraphs, every tenth changed. */
export const figures: Figure[] = [
  {
    name: 'diff-versions',
    limit: 100,
    unit: ' ms',
    async measure(stage) {
      const page = await openBenchPage(stage)
      return median(
        await page.evaluate(async address => {
          const module = (await import(address)) as typeof import('./diffBenchPage.ts')
          return module.measureDiff()
        }, '/bench/diffBenchPage.ts'),
      )
    },
  },
]
