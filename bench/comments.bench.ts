import {
  type Figure,
  figuresOfOneRun,
  openBenchPage,
  pictureTimer,
  ratio,
  type Stage,
} from '../scripts/measure.ts'

const ROUNDS = 60

async function openMemo(stage: Stage, hasComments: boolean) {
  const { page, module } = await openBenchPage<typeof import('./commentsBenchPage.ts')>(
    stage,
    'commentsBenchPage.ts',
  )
  await module.evaluate((bench, hasComments) => bench.openMemo(hasComments), hasComments)
  const timeOf = await pictureTimer(page)
  return {
    page,
    timeOfKey: (key: string) => timeOf(() => page.keyboard.press(key)),
    timeOfRemoteLetter: () => timeOf(() => module.evaluate(bench => bench.receiveLetter())),
    timeOfThread: (at: number) => timeOf(() => module.evaluate((bench, at) => bench.openThread(at), at)),
  }
}

const figure = figuresOfOneRun(async stage => {
  const memos = { commented: await openMemo(stage, true), plain: await openMemo(stage, false) }
  const noTimes = (): Record<keyof typeof memos, number[]> => ({ commented: [], plain: [] })
  const times = { letter: noTimes(), split: noTimes(), remote: noTimes() }
  for (let round = 0; round < ROUNDS; round++)
    for (const kind of ['commented', 'plain'] as const) {
      const { timeOfKey, timeOfRemoteLetter } = memos[kind]
      times.letter[kind].push(await timeOfKey('x'))
      times.split[kind].push(await timeOfKey('Enter'))
      times.remote[kind].push(await timeOfRemoteLetter())
    }
  const opening = { thread: [] as number[], letter: [] as number[] }
  for (let round = 0; round < ROUNDS; round++) {
    opening.thread.push(await memos.commented.timeOfThread(round))
    opening.letter.push(await memos.commented.timeOfKey('x'))
  }
  for (const { page } of Object.values(memos)) await page.close()
  return { ...times, opening }
})

const againstPlain = ({ commented, plain }: Record<'commented' | 'plain', number[]>) =>
  ratio(commented, plain)

/** Writing in 2,000 paragraphs with 200 comment threads beside them, against the same memo without any. */
export const figures: Figure[] = [
  figure('comments-keystroke', 1.5, ({ letter }) => againstPlain(letter)),
  figure('comments-split', 2, ({ split }) => againstPlain(split)),
  figure('comments-remote-keystroke', 1.5, ({ remote }) => againstPlain(remote)),
  // Against a letter in the same memo.
  figure('comments-open-thread', 3, ({ opening }) => ratio(opening.thread, opening.letter)),
]
