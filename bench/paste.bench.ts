import type { Figure } from '../scripts/measure.ts'
import type { measurePaste } from './pasteBenchPage.ts'

/** Pasting Markdown of 2,000 paragraphs, against parsing it and inserting the result alone. */
export const figures: Figure[] = [
  {
    name: 'paste-markdown',
    limit: 2,
    async measure({ browser, hostUrl }) {
      const page = await browser.newPage()
      await page.goto(`${hostUrl}devhost/controls/`)
      const { pasted, inserted } = await page.evaluate(async () => {
        const address = '/bench/pasteBenchPage.ts'
        const module = (await import(/* @vite-ignore */ address)) as { measurePaste: typeof measurePaste }
        return module.measurePaste()
      })
      // A busy machine only ever adds to a time.
      return Math.min(...pasted) / Math.min(...inserted)
    },
  },
]
