import { type Figure, openBenchPage, pictureTimer, ratio, type Stage } from '../scripts/measure.ts'

const MENUS = 20

const openPage = (stage: Stage) =>
  openBenchPage<typeof import('./writingBenchPage.tsx')>(stage, 'writingBenchPage.tsx')

/** A letter that searches the menu of a sign, against the same one where no menu is open. */
function menuFigure(name: string, limit: number, sign: string, word: string): Figure {
  return {
    name,
    limit,
    async measure(stage) {
      const { page, module } = await openPage(stage)
      await module.evaluate(bench => bench.openWithPeople())
      const timeOf = await pictureTimer(page)
      const press = (key: string) => timeOf(() => page.keyboard.press(key))
      const times = { text: [] as number[], menu: [] as number[] }
      for (let menu = 0; menu < MENUS; menu++) {
        await page.keyboard.press('Enter')
        for (const letter of word) times.text.push(await press(letter))
        await page.keyboard.press('Enter')
        await page.keyboard.press(sign)
        await page.getByRole('listbox').waitFor()
        for (const letter of word) times.menu.push(await press(letter))
        await page.keyboard.press('Escape')
      }
      await page.close()
      return ratio(times.menu, times.text)
    },
  }
}

/** Writing in 2,000 paragraphs with everything around the text. */
export const figures: Figure[] = [
  {
    // Against bare Tiptap over the same memo.
    name: 'frame-keystroke',
    limit: 1.5,
    async measure(stage) {
      const { page, module } = await openPage(stage)
      const { framed, bare } = await module.evaluate(bench => bench.measureWriting())
      await page.close()
      return ratio(framed, bare)
    },
  },
  menuFigure('slash-menu-key', 2, '/', 'head'),
  menuFigure('mention-search-key', 2.5, '@', 'wangwei'),
]
