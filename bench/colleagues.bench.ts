import { type Figure, figuresOfOneRun, openBenchPage, ratio, threadTimer } from '../scripts/measure.ts'

const ROUNDS = 80

const figure = figuresOfOneRun(async stage => {
  const open = async (paragraphs: number) => {
    const { page, module } = await openBenchPage<typeof import('./colleaguesBenchPage.ts')>(
      stage,
      'colleaguesBenchPage.ts',
    )
    await module.evaluate((bench, paragraphs) => bench.openMemo(paragraphs), paragraphs)
    const timeOf = await threadTimer(page)
    return { page, time: () => timeOf(() => module.evaluate(bench => bench.receiveLetters())) }
  }
  const long = await open(1500)
  const small = await open(150)
  const times = { long: [] as number[], small: [] as number[] }
  for (let round = 0; round < ROUNDS; round++) {
    times.long.push(await long.time())
    times.small.push(await small.time())
  }
  await long.page.close()
  await small.page.close()
  return times
})

/**
 * What five colleagues write in a second, arriving at once, in a memo of 1,500 paragraphs against one of 150, as the
 * browser paints no more of a longer one. Most of the difference is its own: it lays out the whole list of paragraphs for
 * any change.
 */
export const figures: Figure[] = [figure('colleagues-letters', 1.7, ({ long, small }) => ratio(long, small))]
