import type { Figure, Stage } from '../scripts/measure.ts'
import type { measureComments } from './commentsBenchPage.ts'

type CommentTimes = Awaited<ReturnType<typeof measureComments>>

/** One run serves every figure of it. */
let run: Promise<CommentTimes> | undefined

async function measureOnce({ browser, hostUrl }: Stage) {
  const page = await browser.newPage({ viewport: { width: 1440, height: 900 } })
  await page.goto(`${hostUrl}devhost/controls/`)
  return page.evaluate(async () => {
    const address = '/bench/commentsBenchPage.ts'
    const module = (await import(/* @vite-ignore */ address)) as { measureComments: typeof measureComments }
    return module.measureComments()
  })
}

function figure(name: string, kind: Exclude<keyof CommentTimes, 'open'>): Figure {
  return {
    name,
    limit: 1.5,
    async measure(stage) {
      run ??= measureOnce(stage)
      const { commented, plain } = (await run)[kind]
      return undisturbed(commented) / undisturbed(plain)
    },
  }
}

/** What it takes when the machine has nothing else to do: a busy one only ever adds to it. */
const undisturbed = (times: readonly number[]) =>
  [...times].sort((one, other) => one - other)[Math.floor(times.length / 4)]

/** Writing in 2,000 paragraphs with 200 comment threads beside them, against the same memo without any. */
export const figures: Figure[] = [
  figure('comments-keystroke', 'own'),
  figure('comments-split', 'split'),
  figure('comments-remote-keystroke', 'remote'),
  {
    name: 'comments-open-thread',
    limit: 100,
    unit: ' ms',
    async measure(stage) {
      run ??= measureOnce(stage)
      return undisturbed((await run).open)
    },
  },
]
