import type { Figure, Stage } from '../scripts/measure.ts'
import type { GrownTimes, measureGrown, writeAsColleague } from './grownBenchPage.tsx'

interface Measured extends GrownTimes {
  /** The heap after 2,000 letters of colleagues, against that after 200. */
  growth: number
}

/** One run serves every figure of it. */
let run: Promise<Measured> | undefined

async function measureOnce({ browser, hostUrl }: Stage): Promise<Measured> {
  const page = await browser.newPage({ viewport: { width: 1440, height: 900 } })
  await page.goto(`${hostUrl}devhost/controls/`)
  const times = await page.evaluate(async () => {
    const address = '/bench/grownBenchPage.tsx'
    const module = (await import(/* @vite-ignore */ address)) as { measureGrown: typeof measureGrown }
    return module.measureGrown()
  })
  const session = await page.context().newCDPSession(page)
  async function heapAfter(letters: number): Promise<number> {
    await page.evaluate(async count => {
      const address = '/bench/grownBenchPage.tsx'
      const module = (await import(/* @vite-ignore */ address)) as {
        writeAsColleague: typeof writeAsColleague
      }
      await module.writeAsColleague(count)
    }, letters)
    await session.send('HeapProfiler.collectGarbage')
    return (await session.send('Runtime.getHeapUsage')).usedSize
  }
  const early = await heapAfter(200)
  const growth = (await heapAfter(1800)) / early
  await page.close()
  return { ...times, growth }
}

function figure(name: string, limit: number, read: (measured: Measured) => number): Figure {
  return {
    name,
    limit,
    async measure(stage) {
      run ??= measureOnce(stage)
      return read(await run)
    },
  }
}

/** What it takes when the machine has nothing else to do: a busy one only ever adds to it. */
const undisturbed = (times: readonly number[]) =>
  [...times].sort((one, other) => one - other)[Math.floor(times.length / 4)]
const ratio = (one: readonly number[], other: readonly number[]) => undisturbed(one) / undisturbed(other)

/** A memo of 3,000 lines with pictures, diagrams, formulas, tables and databases among them. */
export const figures: Figure[] = [
  // Against the same lines without blocks.
  figure('grown-memo-opening', 2.5, ({ opening }) => ratio(opening.grown, opening.plain)),
  // Against an editable element with the same content.
  figure('grown-memo-letter', 1.5, ({ letter }) => ratio(letter.memo, letter.element)),
  figure('grown-memo-enter', 1.5, ({ enter }) => ratio(enter.memo, enter.element)),
  // Against the same without its databases of 5,000 rows.
  figure('grown-memo-copying', 2, ({ copying }) => ratio(copying.all, copying.withoutDatabases)),
  figure('grown-memo-heap', 1.1, ({ growth }) => growth),
]
