import { type Figure, figuresOfOneRun, openBenchPage, threadTimer, undisturbed } from '../scripts/measure.ts'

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
  const small = await open(20)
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
 * What five colleagues write in a second, arriving at once, in a memo of 1,500 paragraphs against one of 20. Most of the
 * difference is the browser's own: it lays out and paints the whole list of paragraphs for any change.
 */
export const figures: Figure[] = [
  figure('colleagues-letters', 1.7, ({ long, small }) => undisturbed(long) / undisturbed(small)),
]
