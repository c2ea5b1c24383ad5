import { type Figure, median } from '../scripts/measure.ts'
import type { measureTranscript } from './transcriptBenchPage.tsx'

/** A word that is being said, with 5,000 sentences behind it, against one with 50. */
export const figures: Figure[] = [
  {
    name: 'transcript-interim',
    limit: 2,
    async measure({ browser, hostUrl }) {
      const page = await browser.newPage()
      await page.goto(`${hostUrl}devhost/controls/`)
      const { long, short, copiedSentences } = await page.evaluate(async () => {
        const address = '/bench/transcriptBenchPage.tsx'
        const module = (await import(/* @vite-ignore */ address)) as {
          measureTranscript: typeof measureTranscript
        }
        return module.measureTranscript()
      })
      if (copiedSentences !== 5000) throw new Error(`Only ${copiedSentences} sentences were copied`)
      return median(long) / median(short)
    },
  },
]
