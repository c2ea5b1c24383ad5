import { type Figure, openBenchPage, ratio } from '../scripts/measure.ts'

export const figures: Figure[] = [
  {
    // In one of twenty code blocks of 400 lines, against the same block alone.
    name: 'code-keystroke',
    limit: 1.5,
    async measure(stage) {
      const { module } = await openBenchPage<typeof import('./codeBenchPage.ts')>(stage, 'codeBenchPage.ts')
      const { many, alone } = await module.evaluate(bench => bench.measureCode())
      return ratio(many, alone)
    },
  },
]
