/*
 * Turns one run inside the page into all the figures of this memo. The page returns two lists of
 * times for each kind of action, and a figure is either the ratio of the two or the time of the
 * whole memo alone, in ms.
 */
import { type Figure, figuresOfOneRun, openBenchPage, ratio, undisturbed } from '../scripts/measure.ts'
import type { Times } from './memoBenchPage.ts'

const figure = figuresOfOneRun(async stage => {
  const { module } = await openBenchPage<typeof import('./memoBenchPage.ts')>(stage, 'memoBenchPage.ts')
  return module.evaluate(bench => bench.measureMemo())
})

const time = ({ whole }: Times) => undisturbed(whole)
/**
 * For the kinds with cards, bare holds the times of the full memo without cards, not those of
 * Tiptap alone.
 */
const againstBare = ({ whole, bare }: Times) => ratio(whole, bare)

/** A memo of 2,000 paragraphs with everything that belongs to it, against Tiptap alone over the same document. */
export const figures: Figure[] = [
  figure('memo-keystroke', 1.5, ({ keystroke }) => againstBare(keystroke)),
  figure('memo-keystroke-time', 16, ({ keystroke }) => time(keystroke), ' ms'),
  figure('memo-searched-keystroke', 1.5, ({ searchedKeystroke }) => againstBare(searchedKeystroke)),
  figure('memo-remote-keystroke', 1.5, ({ remoteKeystroke }) => againstBare(remoteKeystroke)),
  figure('memo-formatting', 1.5, ({ formatting }) => againstBare(formatting)),
  figure('memo-opening', 1.5, ({ opening }) => againstBare(opening)),
  figure('memo-opening-time', 1000, ({ opening }) => time(opening), ' ms'),
  // Against the same memo without its 200 cards.
  figure('memo-opening-with-cards', 2, ({ openingWithCards }) => againstBare(openingWithCards)),
  figure('memo-keystroke-with-cards', 1.5, ({ keystrokeWithCards }) => againstBare(keystrokeWithCards)),
]
