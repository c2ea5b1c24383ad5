import { type Figure, figuresOfOneRun, openBenchPage, undisturbed } from '../scripts/measure.ts'

const figure = figuresOfOneRun(async stage => {
  const { module } = await openBenchPage<typeof import('./commentsBenchPage.ts')>(
    stage,
    'commentsBenchPage.ts',
  )
  return module.evaluate(bench => bench.measureComments())
})

const ratio = ({ commented, plain }: Record<'commented' | 'plain', number[]>) =>
  undisturbed(commented) / undisturbed(plain)

/** Writing in 2,000 paragraphs with 200 comment threads beside them, against the same memo without any. */
export const figures: Figure[] = [
  figure('comments-keystroke', 1.5, ({ own }) => ratio(own)),
  figure('comments-split', 1.5, ({ split }) => ratio(split)),
  figure('comments-remote-keystroke', 1.5, ({ remote }) => ratio(remote)),
  figure('comments-open-thread', 100, ({ open }) => undisturbed(open), ' ms'),
]
