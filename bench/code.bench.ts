import type { Figure } from '../scripts/measure.ts'
import type { measureCode } from './codeBenchPage.ts'

/** What it takes when the machine has nothing else to do. */
const undisturbed = (times: readonly number[]) =>
  [...times].sort((a, b) => a - b)[Math.floor(times.length / 4)]

export const figures: Figure[] = [
  {
    // In one of twenty code blocks of 400 lines, against the same block alone.
    name: 'code-keystroke',
    limit: 1.5,
    async measure({ browser, hostUrl }) {
      const page = await browser.newPage()
      await page.goto(`${hostUrl}devhost/controls/`)
      const { many, alone } = await page.evaluate(async () => {
        const address = '/bench/codeBenchPage.ts'
        const module = (await import(/* @vite-ignore */ address)) as { measureCode: typeof measureCode }
        return module.measureCode()
      })
      return undisturbed(many) / undisturbed(alone)
    },
  },
]
