import '../src/rizi3/app/features.ts'
import { flushSync } from 'react-dom'
import { createRoot } from 'react-dom/client'
import * as Y from 'yjs'
import { createMemoEditor } from '../src/rizi3/app/editor/createMemoEditor.ts'
import { MemoContent } from '../src/rizi3/app/layout/MemoContent.tsx'
import { openCards } from '../src/rizi3/recording/card/control.ts'
import { transcriptAsText } from '../src/rizi3/recording/card/transcriptCopy.ts'
import { readSentences } from '../src/rizi3/recording/transcript/cardTranscript.ts'
import type { TranscriptMessage } from '../src/rizi3/recording/transcript/messages.ts'

// What transcript.bench.ts runs inside the page.

const UPDATES = 80

/** A card that is being recorded, with so many sentences behind it. */
async function openCard(sentences: number) {
  const yDoc = new Y.Doc()
  const cardId = `card-${sentences}`
  const card = new Y.XmlElement('aiMeetingNote')
  for (const [name, value] of Object.entries({ cardId, recordingStatus: 'RECORDING' }))
    card.setAttribute(name, value)
  yDoc.getXmlFragment('default').push([card])
  yDoc
    .getMap('aiMeetingNotes')
    .set(cardId, Y.Array.from(Array.from({ length: sentences }, (_, index) => said(index))))

  const editor = createMemoEditor(yDoc)
  const place = document.body.appendChild(document.createElement('div'))
  const column = { current: null }
  flushSync(() => createRoot(place).render(<MemoContent editor={editor} ref={column} />))
  while (!place.querySelector('.meeting-transcript') || !openCards.has(cardId))
    await new Promise(resolve => setTimeout(resolve, 20))
  const control = openCards.get(cardId) as unknown as { show(change: { interim: TranscriptMessage[] }): void }
  const copied = transcriptAsText(readSentences(yDoc, cardId, null), new Map())

  /** How long it takes until a word that is being said is in its place, in ms. */
  function hear(update: number): number {
    const start = performance.now()
    flushSync(() =>
      control.show({ interim: [{ ...said(sentences), code: 101, text: 'word '.repeat(1 + (update % 30)) }] }),
    )
    void place.offsetHeight
    return performance.now() - start
  }
  return { hear, copiedSentences: copied.split('\n\n').length }
}

function said(index: number): TranscriptMessage {
  const text = `This is the sentence with the number ${index}, and it goes on for a while.`
  return { code: 102, segmentId: `s${index}`, speaker: `Speaker ${index % 4}`, speakAt: index * 4000, text }
}

export async function measureTranscript() {
  console.log = () => {}
  const [long, short] = [await openCard(5000), await openCard(50)]
  const times = { long: [] as number[], short: [] as number[] }
  for (let update = 0; update < UPDATES; update++) {
    times.long.push(long.hear(update))
    times.short.push(short.hear(update))
    await new Promise(requestAnimationFrame)
  }
  return { ...times, copiedSentences: long.copiedSentences }
}
