import type { Figure, Stage } from '../scripts/measure.ts'
import type { measureWriting, WritingTimes } from './writingBenchPage.tsx'

/** One run serves every figure of it. */
let run: ReturnType<typeof measureWriting> | undefined

async function measureOnce({ browser, hostUrl }: Stage) {
  const page = await browser.newPage({ viewport: { width: 1440, height: 900 } })
  await page.goto(`${hostUrl}devhost/controls/`)
  return page.evaluate(async () => {
    const address = '/bench/writingBenchPage.tsx'
    const module = (await import(/* @vite-ignore */ address)) as { measureWriting: typeof measureWriting }
    return module.measureWriting()
  })
}

function figure(name: string, limit: number, read: (times: WritingTimes) => number, unit?: string): Figure {
  return {
    name,
    limit,
    unit,
    async measure(stage) {
      run ??= measureOnce(stage)
      return read(await run)
    },
  }
}

/** What it takes when the machine has nothing else to do: a busy one only ever adds to it. */
const undisturbed = (times: readonly number[]) =>
  [...times].sort((one, other) => one - other)[Math.floor(times.length / 4)]

/** Writing in 2,000 paragraphs with everything around the text, against bare Tiptap over the same memo. */
export const figures: Figure[] = [
  figure('frame-keystroke', 1.5, ({ framed, bare }) => undisturbed(framed) / undisturbed(bare)),
  figure('slash-menu-key', 16, ({ slashMenu }) => undisturbed(slashMenu), ' ms'),
  figure('mention-search-key', 16, ({ mentions }) => undisturbed(mentions), ' ms'),
]
