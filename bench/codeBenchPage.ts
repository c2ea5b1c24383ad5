import { openMemo } from '../src/rizi3/testing/testMemo.ts'

// What code.bench.ts runs inside the page.

const LINES = 400

function openCode(blocks: number) {
  const line = (at: number) => `const line${at} = [${at}, 'text', fetch("/${at}")] // a comment\n`
  const text = Array.from({ length: LINES }, (_, at) => line(at)).join('')
  const block = { type: 'codeBlock', attrs: { language: 'typescript' }, content: [{ type: 'text', text }] }
  const memo = openMemo()
  memo.commands.setContent({ type: 'doc', content: Array.from({ length: blocks }, () => block) })
  memo.view.focus()
  memo.commands.setTextSelection(text.length / 2)
  return memo
}

/** Times in ms of a keystroke in one of twenty long code blocks, and in such a block alone. */
export async function measureCode(): Promise<{ many: number[]; alone: number[] }> {
  const memos = { many: openCode(20), alone: openCode(1) }
  const times = { many: [] as number[], alone: [] as number[] }
  const pause = (ms: number) => new Promise(over => setTimeout(over, ms))
  // The highlighter loads, and colors what is there.
  await pause(3000)
  for (let round = 0; round < 60; round++) {
    for (const which of round % 2 ? (['many', 'alone'] as const) : (['alone', 'many'] as const)) {
      const { view } = memos[which]
      const start = performance.now()
      view.dispatch(view.state.tr.insertText('x'))
      void view.dom.offsetHeight
      times[which].push(performance.now() - start)
      await pause(20)
    }
  }
  return times
}
