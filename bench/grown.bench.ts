/*
 * Puts one large memo through opening, typing, copying and a colleague's writing, and draws all
 * its figures from that single run. The steps share one page and build on each other: opening
 * leaves the memo in place that the later steps work on. Typing is compared with a second page,
 * which holds the memo's HTML in a plain editable element.
 */
import {
  type Figure,
  figuresOfOneRun,
  openBenchPage,
  pictureTimer,
  ratio,
  threadTimer,
} from '../scripts/measure.ts'

const KEYS = 60
const COPIES = 10

const figure = figuresOfOneRun(async stage => {
  const open = () => openBenchPage<typeof import('./grownBenchPage.tsx')>(stage, 'grownBenchPage.tsx')
  const { page, module } = await open()
  const opening = await module.evaluate(bench => bench.measureOpening())

  const bare = await open()
  const html = await module.evaluate(bench => bench.htmlOfMemo())
  await bare.module.evaluate((bench, html) => bench.openElement(html), html)
  const timeInMemo = await pictureTimer(page)
  const timeInElement = await pictureTimer(bare.page)
  // A function, so that each key gets arrays of its own. The names in keys are also what
  // keyboard.press receives.
  const noTimes = (): Record<'memo' | 'element', number[]> => ({ memo: [], element: [] })
  const keys = { x: noTimes(), Enter: noTimes() }
  // Memo and element take turns within a round, so that a slow spell of the machine falls on both.
  for (let round = 0; round < KEYS; round++)
    for (const [key, times] of Object.entries(keys)) {
      times.memo.push(await timeInMemo(() => page.keyboard.press(key)))
      times.element.push(await timeInElement(() => bare.page.keyboard.press(key)))
    }
  await bare.page.close()

  // Has to come after the typing, because it selects the whole memo and a key would then replace
  // everything.
  await module.evaluate(bench => bench.prepareCopying())
  const timeOf = await threadTimer(page)
  const timeOfCopy = (hasRows: boolean) =>
    timeOf(() => module.evaluate((bench, hasRows) => bench.copy(hasRows), hasRows))
  const copying = { withRows: [] as number[], withoutRows: [] as number[] }
  for (let copy = 0; copy < COPIES; copy++) {
    copying.withRows.push(await timeOfCopy(true))
    copying.withoutRows.push(await timeOfCopy(false))
  }

  const session = await page.context().newCDPSession(page)
  async function heapAfter(letters: number): Promise<number> {
    await module.evaluate((bench, letters) => bench.writeAsColleague(letters), letters)
    // Without this, garbage still waiting to be collected would count as growth.
    await session.send('HeapProfiler.collectGarbage')
    return (await session.send('Runtime.getHeapUsage')).usedSize
  }
  const early = await heapAfter(200)
  // The letters add up: 1,800 on top of the first 200 make 2,000. A heap of 110 MB after one of
  // 100 MB gives 1.1.
  const heapGrowth = (await heapAfter(1800)) / early
  await page.close()
  return { opening, keys, copying, heapGrowth }
})

/** A memo of 3,000 lines with pictures, diagrams, formulas, tables, databases and comments. */
export const figures: Figure[] = [
  // Against the same lines without blocks.
  figure('grown-memo-opening', 2.5, ({ opening }) => ratio(opening.grown, opening.plain)),
  // Against an editable element with the same content, both with real keys.
  figure('grown-memo-letter', 1.4, ({ keys }) => ratio(keys.x.memo, keys.x.element)),
  figure('grown-memo-enter', 1.5, ({ keys }) => ratio(keys.Enter.memo, keys.Enter.element)),
  // With databases of 5,000 rows, against the same with empty ones.
  figure('grown-memo-copying', 2, ({ copying }) => ratio(copying.withRows, copying.withoutRows)),
  // After 2,000 letters of colleagues, against that after 200.
  figure('grown-memo-heap', 1.1, ({ heapGrowth }) => heapGrowth),
]
