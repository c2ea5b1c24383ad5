import { type Figure, figuresOfOneRun, openBenchPage, threadTimer, undisturbed } from '../scripts/measure.ts'

const KEYS = 30

const figure = figuresOfOneRun(async stage => {
  const { page, module } = await openBenchPage<typeof import('./grownBenchPage.tsx')>(
    stage,
    'grownBenchPage.tsx',
  )
  const opening = await module.evaluate(bench => bench.measureOpening())

  // What the page works for a key: whether a picture falls into a key's time by the clock is chance.
  const timeOf = await threadTimer(page)
  const press = (key: string) => module.evaluate((bench, key) => bench.press(key), key)
  const keys: Record<string, number[]> = {
    letterInMemo: [],
    letterInElement: [],
    enterInMemo: [],
    enterInElement: [],
  }
  for (let round = 0; round < KEYS; round++)
    for (const [key, times] of Object.entries(keys)) times.push(await timeOf(() => press(key)))

  const copying = await module.evaluate(bench => bench.measureCopying())

  const session = await page.context().newCDPSession(page)
  async function heapAfter(letters: number): Promise<number> {
    await module.evaluate((bench, letters) => bench.writeAsColleague(letters), letters)
    await session.send('HeapProfiler.collectGarbage')
    return (await session.send('Runtime.getHeapUsage')).usedSize
  }
  const early = await heapAfter(200)
  const heapGrowth = (await heapAfter(1800)) / early
  await page.close()
  return { opening, keys, copying, heapGrowth }
})

const ratio = (one: readonly number[], other: readonly number[]) => undisturbed(one) / undisturbed(other)

/** A memo of 3,000 lines with pictures, diagrams, formulas, tables and databases among them. */
export const figures: Figure[] = [
  // Against the same lines without blocks.
  figure('grown-memo-opening', 2.5, ({ opening }) => ratio(opening.grown, opening.plain)),
  // Against an editable element with the same content.
  figure('grown-memo-letter', 1.5, ({ keys }) => ratio(keys.letterInMemo, keys.letterInElement)),
  figure('grown-memo-enter', 1.5, ({ keys }) => ratio(keys.enterInMemo, keys.enterInElement)),
  // Against the same without its databases of 5,000 rows.
  figure('grown-memo-copying', 2, ({ copying }) => ratio(copying.all, copying.withoutDatabases)),
  // After 2,000 letters of colleagues, against that after 200.
  figure('grown-memo-heap', 1.1, ({ heapGrowth }) => heapGrowth),
]
