import { type Figure, openBenchPage } from '../scripts/measure.ts'

/** Pasting Markdown of 2,000 paragraphs, against parsing it and inserting the result alone. */
export const figures: Figure[] = [
  {
    name: 'paste-markdown',
    limit: 2,
    async measure(stage) {
      const page = await openBenchPage(stage)
      const { pasted, inserted } = await page.evaluate(async address => {
        const module = (await import(address)) as typeof import('./pasteBenchPage.ts')
        return module.measurePaste()
      }, '/bench/pasteBenchPage.ts')
      // A busy machine only ever adds to a time.
      return Math.min(...pasted) / Math.min(...inserted)
    },
  },
]
