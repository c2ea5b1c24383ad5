import { type Figure, openBenchPage } from '../scripts/measure.ts'

/** Pasting Markdown of 2,000 paragraphs, against parsing it and inserting the result alone. */
export const figures: Figure[] = [
  {
    name: 'paste-markdown',
    limit: 2,
    async measure(stage) {
      const { module } = await openBenchPage<typeof import('./pasteBenchPage.ts')>(stage, 'pasteBenchPage.ts')
      const { pasted, inserted } = await module.evaluate(bench => bench.measurePaste())
      // A busy machine only ever adds to a time.
      return Math.min(...pasted) / Math.min(...inserted)
    },
  },
]
