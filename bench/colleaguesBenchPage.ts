import { type HocuspocusProvider, MessageType } from '@hocuspocus/provider'
import {
  createEncoder,
  type Encoder,
  toUint8Array,
  writeVarString,
  writeVarUint,
  writeVarUint8Array,
} from 'lib0/encoding'
import { Awareness, encodeAwarenessUpdate } from 'y-protocols/awareness'
import { writeUpdate } from 'y-protocols/sync'
import * as Y from 'yjs'
import { createSyncClient } from '../src/rizi3/collab/connection/syncClient.ts'
import { useEditorStore } from '../src/rizi3/shell/editorStore.ts'
import { longMemo } from './memoBenchPage.ts'
import { openFramed } from './writingBenchPage.tsx'

// What colleagues.bench.ts runs inside the page: a memo in its whole frame, in which others write.

const COLLEAGUES = 5
/** Of each colleague. */
const LETTERS = 5
const PICTURES = 3

let provider: HocuspocusProvider
let colleagues: Awareness[]

export async function openMemo(paragraphs: number) {
  console.log = () => {}
  const editor = await openFramed(longMemo(0, paragraphs))
  editor.commands.focus()
  const { yDoc } = useEditorStore.getState()
  provider = createSyncClient({ address: 'ws://none', name: '', yDoc, token: () => '', deferred: true })
  colleagues = Array.from({ length: COLLEAGUES }, (_, at) => {
    const theirs = new Y.Doc()
    Y.applyUpdate(theirs, Y.encodeStateAsUpdate(yDoc))
    const awareness = new Awareness(theirs)
    awareness.setLocalState({ user: { name: `Colleague ${at}`, color: '#2f7d4f' } })
    return awareness
  })
}

/**
 * Until the page has done all that follows from what the colleagues wrote in a second, as after it was busy for so long. It
 * arrives in one task, and so many pictures follow: else it would be chance how many the time holds.
 */
export async function receiveLetters() {
  const messages: ArrayBufferLike[] = []
  for (let letter = 0; letter < LETTERS; letter++)
    for (const [at, awareness] of colleagues.entries()) messages.push(...writeLetter(awareness, at))
  for (const data of messages) provider.onMessage(new MessageEvent('message', { data }))
  for (let picture = 0; picture < PICTURES; picture++)
    await new Promise<void>(over => requestAnimationFrame(() => setTimeout(over)))
}

/** Gives what the server sends: the letter, and where the caret is now. */
function writeLetter(awareness: Awareness, line: number): ArrayBufferLike[] {
  const yDoc = awareness.doc
  const memo = yDoc.getXmlFragment('default')
  const text = (memo.get(memo.length / 2 + line) as Y.XmlElement).get(0) as Y.XmlText
  const before = Y.encodeStateVector(yDoc)
  // Behind the last one: the others' pages needn't move the caret for it.
  const end = text.length - 10
  text.insert(end, 'y')
  const place = Y.relativePositionToJSON(Y.createRelativePositionFromTypeIndex(text, end + 1))
  awareness.setLocalStateField('cursor', { anchor: place, head: place })
  return [
    message(MessageType.Sync, encoder => writeUpdate(encoder, Y.encodeStateAsUpdate(yDoc, before))),
    message(MessageType.Awareness, encoder =>
      writeVarUint8Array(encoder, encodeAwarenessUpdate(awareness, [yDoc.clientID])),
    ),
  ]
}

function message(type: MessageType, write: (encoder: Encoder) => void): ArrayBufferLike {
  const encoder = createEncoder()
  writeVarString(encoder, '')
  writeVarUint(encoder, type)
  write(encoder)
  return toUint8Array(encoder).buffer
}
