import { type Figure, openBenchPage, undisturbed } from '../scripts/measure.ts'

export const figures: Figure[] = [
  {
    // In one of twenty code blocks of 400 lines, against the same block alone.
    name: 'code-keystroke',
    limit: 1.5,
    async measure(stage) {
      const page = await openBenchPage(stage)
      const { many, alone } = await page.evaluate(async address => {
        const module = (await import(address)) as typeof import('./codeBenchPage.ts')
        return module.measureCode()
      }, '/bench/codeBenchPage.ts')
      return undisturbed(many) / undisturbed(alone)
    },
  },
]
