import type { Figure, Stage } from '../scripts/measure.ts'
import type { measureMemo, Times } from './memoBenchPage.ts'

type Kind = keyof Awaited<ReturnType<typeof measureMemo>>

/** One run serves every figure of it: they compare what happened side by side. */
let run: ReturnType<typeof measureMemo> | undefined

async function measureOnce({ browser, hostUrl }: Stage) {
  const page = await browser.newPage()
  // Any page that Vite serves can load the editor's modules.
  await page.goto(`${hostUrl}devhost/controls/`)
  return page.evaluate(async () => {
    const address = '/bench/memoBenchPage.ts'
    const module = (await import(/* @vite-ignore */ address)) as { measureMemo: typeof measureMemo }
    return module.measureMemo()
  })
}

function figure(
  name: string,
  limit: number,
  kind: Kind,
  read: (times: Times) => number,
  unit?: string,
): Figure {
  return {
    name,
    limit,
    unit,
    async measure(stage) {
      run ??= measureOnce(stage)
      return read((await run)[kind])
    },
  }
}

/** What it takes when the machine has nothing else to do: a busy one only ever adds to it. */
const undisturbed = (times: readonly number[]) =>
  [...times].sort((a, b) => a - b)[Math.floor(times.length / 4)]

const time = ({ whole }: Times) => undisturbed(whole)
const ratio = ({ whole, bare }: Times) => undisturbed(whole) / undisturbed(bare)

/** A memo of 2,000 paragraphs with everything that belongs to it, against the bare framework over the same document. */
export const figures: Figure[] = [
  figure('memo-keystroke', 1.5, 'keystroke', ratio),
  figure('memo-keystroke-time', 16, 'keystroke', time, ' ms'),
  figure('memo-searched-keystroke', 1.5, 'searchedKeystroke', ratio),
  figure('memo-remote-keystroke', 1.5, 'remoteKeystroke', ratio),
  figure('memo-formatting', 1.5, 'formatting', ratio),
  figure('memo-opening', 1.5, 'opening', ratio),
  figure('memo-opening-time', 1000, 'opening', time, ' ms'),
  // Against the same memo without its 200 cards.
  figure('memo-opening-with-cards', 2, 'openingWithCards', ratio),
  figure('memo-keystroke-with-cards', 1.5, 'keystrokeWithCards', ratio),
]
