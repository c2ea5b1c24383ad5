import { type Figure, figuresOfOneRun, openBenchPage, undisturbed } from '../scripts/measure.ts'
import type { Times } from './memoBenchPage.ts'

const figure = figuresOfOneRun(async stage => {
  const { module } = await openBenchPage<typeof import('./memoBenchPage.ts')>(stage, 'memoBenchPage.ts')
  return module.evaluate(bench => bench.measureMemo())
})

const time = ({ whole }: Times) => undisturbed(whole)
const ratio = ({ whole, bare }: Times) => undisturbed(whole) / undisturbed(bare)

/** A memo of 2,000 paragraphs with everything that belongs to it, against the bare framework over the same document. */
export const figures: Figure[] = [
  figure('memo-keystroke', 1.5, ({ keystroke }) => ratio(keystroke)),
  figure('memo-keystroke-time', 16, ({ keystroke }) => time(keystroke), ' ms'),
  figure('memo-searched-keystroke', 1.5, ({ searchedKeystroke }) => ratio(searchedKeystroke)),
  figure('memo-remote-keystroke', 1.5, ({ remoteKeystroke }) => ratio(remoteKeystroke)),
  figure('memo-formatting', 1.5, ({ formatting }) => ratio(formatting)),
  figure('memo-opening', 1.5, ({ opening }) => ratio(opening)),
  figure('memo-opening-time', 1000, ({ opening }) => time(opening), ' ms'),
  // Against the same memo without its 200 cards.
  figure('memo-opening-with-cards', 2, ({ openingWithCards }) => ratio(openingWithCards)),
  figure('memo-keystroke-with-cards', 1.5, ({ keystrokeWithCards }) => ratio(keystrokeWithCards)),
]
