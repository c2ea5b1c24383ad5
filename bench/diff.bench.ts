import { type Figure, median } from '../scripts/measure.ts'
import type { measureDiff } from './diffBenchPage.ts'

/** Two versions of 1,000 paragraphs, every tenth changed. */
export const figures: Figure[] = [
  {
    name: 'diff-versions',
    limit: 100,
    unit: ' ms',
    async measure({ browser, hostUrl }) {
      const page = await browser.newPage()
      await page.goto(`${hostUrl}devhost/controls/`)
      return median(
        await page.evaluate(async () => {
          const address = '/bench/diffBenchPage.ts'
          const module = (await import(/* @vite-ignore */ address)) as { measureDiff: typeof measureDiff }
          return module.measureDiff()
        }),
      )
    },
  },
]
