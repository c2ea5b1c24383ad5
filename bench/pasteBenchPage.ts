/*
 * Times a paste of 2,000 Markdown paragraphs against parsing the same text and inserting it
 * directly. Both run in every round, each in a new memo that is removed afterwards.
 */
import { openSharedMemo } from '../src/rizi3/testing/testMemo.ts'
import { markdownToSlice } from '../src/rizi3/tools/paste/markdown/markdownToSlice.ts'
import { loadConverters } from '../src/rizi3/tools/paste/markdownPaste.ts'
import { pasteInto } from '../src/rizi3/tools/paste/testing/pasteInto.ts'

// What paste.bench.ts runs inside the page.

const ROUNDS = 7
const MARKDOWN = Array.from(
  { length: 2000 },
  (_, index) => `Paragraph ${index} with **bold text**, [a link](https://www.example.com/) and \`code\`.`,
).join('\n\n')

/** Times in ms, by round. */
interface PasteTimes {
  pasted: number[]
  /** For parsing the same text and inserting the result in one transaction. */
  inserted: number[]
}

export async function measurePaste(): Promise<PasteTimes> {
  console.log = () => {}
  // Done ahead of the rounds, so that the first paste doesn't pay for loading the converters.
  await loadConverters()
  const times: PasteTimes = { pasted: [], inserted: [] }
  for (let round = 0; round < ROUNDS; round++) {
    times.pasted.push(timeOf(editor => pasteInto(editor, { 'text/plain': MARKDOWN })))
    times.inserted.push(
      timeOf(({ view, schema }) =>
        view.dispatch(view.state.tr.replaceSelection(markdownToSlice(MARKDOWN, schema)!)),
      ),
    )
  }
  return times
}

type Editor = ReturnType<typeof openSharedMemo>['editors'][number]

function timeOf(action: (editor: Editor) => void): number {
  const [editor] = openSharedMemo(1).editors
  const start = performance.now()
  action(editor)
  // Reading the height forces the layout, which thereby falls within the time.
  void document.body.offsetHeight
  const time = performance.now() - start
  // A paste that arrived late or in part would look fast, so it ends the run instead of giving a
  // time.
  if (editor.state.doc.childCount < 2000) throw new Error('Not all paragraphs have arrived')
  editor.destroy()
  document.body.replaceChildren()
  return time
}
