import '../src/rizi3/app/features.ts'
import { getSchema, type JSONContent } from '@tiptap/core'
import { SemanticDiffEngine } from '../src/rizi3/diff/semanticDiffEngine.ts'
import { DisplayExtensionKit } from '../src/rizi3/kits/displayKit.ts'

// What diff.bench.ts runs inside the page.

const RUNS = 15

/** How long it takes to compare 1,000 paragraphs, of which every tenth has changed, in ms. */
export function measureDiff(): number[] {
  const schema = getSchema(DisplayExtensionKit())
  return Array.from({ length: RUNS }, (_, run) => {
    const [older, newer] = [memo('is', run), memo('is not', run)]
    const start = performance.now()
    const { stats } = new SemanticDiffEngine(schema).computeDiff(older, newer)
    const time = performance.now() - start
    if (stats.insertions !== 100) throw new Error(`${stats.insertions} insertions in place of 100`)
    return time
  })
}

function memo(verb: string, run: number): JSONContent {
  const content = Array.from({ length: 1000 }, (_, at) => {
    const text = `Paragraph ${at} of run ${run} ${at % 10 ? 'is' : verb} about the office, and goes on for a while.`
    return { type: 'paragraph', content: [{ type: 'text', text }] }
  })
  return { type: 'doc', content }
}
