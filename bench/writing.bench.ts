import { type Figure, figuresOfOneRun, openBenchPage, undisturbed } from '../scripts/measure.ts'

const figure = figuresOfOneRun(async stage => {
  const { module } = await openBenchPage<typeof import('./writingBenchPage.tsx')>(
    stage,
    'writingBenchPage.tsx',
  )
  return module.evaluate(bench => bench.measureWriting())
})

/** Writing in 2,000 paragraphs with everything around the text, against bare Tiptap over the same memo. */
export const figures: Figure[] = [
  figure('frame-keystroke', 1.5, ({ framed, bare }) => undisturbed(framed) / undisturbed(bare)),
  figure('slash-menu-key', 16, ({ slashMenu }) => undisturbed(slashMenu), ' ms'),
  figure('mention-search-key', 16, ({ mentions }) => undisturbed(mentions), ' ms'),
]
