import { type Figure, figuresOfOneRun, openBenchPage, ratio, undisturbed } from '../scripts/measure.ts'

const figure = figuresOfOneRun(async stage => {
  const { module } = await openBenchPage<typeof import('./tablesBenchPage.ts')>(stage, 'tablesBenchPage.ts')
  return module.evaluate(bench => bench.measureTables())
})

/** The largest table, with its handles, against Tiptap's bare table over the same memo. */
export const figures: Figure[] = [
  figure('table-keystroke', 1.5, ({ typing, bareTyping }) => ratio(typing, bareTyping)),
  figure('table-pointer', 16, ({ pointing }) => undisturbed(pointing), ' ms'),
  figure('table-border-drag', 1.5, ({ dragging, bareLayout }) => ratio(dragging, bareLayout)),
]
