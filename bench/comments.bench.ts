import { type Figure, figuresOfOneRun, openBenchPage, threadTimer, undisturbed } from '../scripts/measure.ts'

const ROUNDS = 4
const LETTERS = 10

const figure = figuresOfOneRun(async stage => {
  const { page, module } = await openBenchPage<typeof import('./commentsBenchPage.ts')>(
    stage,
    'commentsBenchPage.ts',
  )
  const times = await module.evaluate(bench => bench.measureComments())

  // What the page works for it: by the clock, it is chance whether a picture falls into the time of a colleague's letter.
  const timeOf = await threadTimer(page)
  const remote = { commented: [] as number[], plain: [] as number[] }
  for (let round = 0; round < ROUNDS; round++)
    for (const kind of ['commented', 'plain'] as const) {
      await module.evaluate((bench, kind) => bench.showComments(kind), kind)
      for (let letter = 0; letter < LETTERS; letter++)
        remote[kind].push(await timeOf(() => module.evaluate(bench => bench.receiveLetter())))
    }
  await page.close()
  return { ...times, remote }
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
