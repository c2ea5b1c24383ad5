import { type Figure, figuresOfOneRun, median, openBenchPage } from '../scripts/measure.ts'

const figure = figuresOfOneRun(async stage => {
  const page = await openBenchPage(stage)
  return page.evaluate(async address => {
    const module = (await import(address)) as typeof import('./tablesBenchPage.ts')
    return module.measureTables()
  }, '/bench/tablesBenchPage.ts')
})

/** The largest table, with its handles, against Tiptap's bare table over the same memo. */
export const figures: Figure[] = [
  figure('table-keystroke', 1.5, ({ typing, bareTyping }) => median(typing) / median(bareTyping)),
  figure('table-pointer', 16, ({ pointing }) => median(pointing), ' ms'),
  figure('table-border-drag', 1.5, ({ dragging, bareLayout }) => median(dragging) / median(bareLayout)),
]
