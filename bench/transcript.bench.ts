import { type Figure, openBenchPage, ratio } from '../scripts/measure.ts'

/** A word that is being said, with 5,000 sentences behind it, against one with 50. */
export const figures: Figure[] = [
  {
    name: 'transcript-interim',
    limit: 2,
    async measure(stage) {
      const { module } = await openBenchPage<typeof import('./transcriptBenchPage.tsx')>(
        stage,
        'transcriptBenchPage.tsx',
      )
      const { long, short, copiedSentences } = await module.evaluate(bench => bench.measureTranscript())
      if (copiedSentences !== 5000) throw new Error(`Only ${copiedSentences} sentences were copied`)
      return ratio(long, short)
    },
  },
]
