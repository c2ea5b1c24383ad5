import { Node as BlockNode, getSchema } from '@tiptap/core'
import { Plugin, Selection, TextSelection } from '@tiptap/pm/state'
import StarterKit from '@tiptap/starter-kit'
import { prosemirrorToYXmlFragment } from '@tiptap/y-tiptap'
import fc from 'fast-check'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import * as Y from 'yjs'
import { randomRuns } from '../../../common/testing/randomRuns.ts'
import { receiveUpdate } from '../../collab/binding/receiveUpdate.ts'
import { bindingPlugins } from '../../collab/binding/sharedDocumentBinding.ts'
import { awarenessOf } from '../../editing/yjs/sharedDocument.ts'
import { textBlocks } from '../../kits/textParts.ts'
import { createHeadlessEditor } from '../../testing/headlessEditor.ts'
import { findMeetingCard } from '../block/attributes.ts'
import { createTextHistory, followCardText, TextSync } from './textSync.ts'

const schema = getSchema(textBlocks({ codeBlock: false }))

const EMPTY = { type: 'doc', content: [{ type: 'paragraph' }] }
const named = { id: { default: null } }
const memoSchema = getSchema([
  StarterKit.extend({ addGlobalAttributes: () => [{ types: ['paragraph'], attributes: named }] }),
  BlockNode.create({
    name: 'aiMeetingNote',
    group: 'block',
    atom: true,
    addAttributes: () => ({
      ...named,
      cardId: { default: null },
      notesContent: { default: null },
      summaryContent: { default: null },
    }),
  }),
])

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

/** Somebody who has the memo open, with one card in it. */
class Writer {
  readonly yDoc = new Y.Doc()
  private readonly memo
  readonly editor = Object.assign(createHeadlessEditor(schema, []), { composing: false })
  private readonly sync

  constructor(
    clientID: number,
    private readonly attribute = 'notesContent',
  ) {
    this.yDoc.clientID = clientID
    this.sync = new TextSync(
      this.editor as never,
      createTextHistory(followCardText(this.yDoc, 'card', attribute)),
      {
        read: () => schema.nodeFromJSON(this.card?.node.attrs[attribute] ?? EMPTY),
        write: text => this.write(text.toJSON()),
      },
    )
    const view = () => ({ update: () => queueMicrotask(() => this.card && this.sync.receive()) })
    this.memo = createHeadlessEditor(memoSchema, [
      ...bindingPlugins(this.yDoc, memoSchema),
      new Plugin({ view }),
    ])
  }

  get card() {
    return findMeetingCard(this.memo.state.doc, 'card')
  }

  get lines() {
    return this.editor.state.doc.children.map(line => line.textContent).filter(Boolean)
  }

  /** Writes on, or begins a line at the end. */
  type(letter: string) {
    const { doc, tr } = this.editor.state
    if (letter === '\n') {
      tr.insert(doc.content.size, schema.node('paragraph'))
      tr.setSelection(Selection.atEnd(tr.doc))
    } else tr.insertText(letter)
    this.editor.dispatch(tr)
    this.sync.deliverSoon()
  }

  /** Puts a text into the card, as the editor does with its own, and the page with a summary of the service. */
  write(text: object) {
    const { card } = this
    if (card) this.memo.dispatch(this.memo.state.tr.setNodeAttribute(card.pos, this.attribute, text))
    return card !== null
  }

  /** Puts the card to the other end of the memo. */
  moveCard() {
    const { tr } = this.memo.state
    const { pos, node } = this.card!
    tr.delete(pos, pos + node.nodeSize)
    this.memo.dispatch(tr.insert(pos ? 0 : tr.doc.content.size, node))
  }
}

/** Changes reach everybody else through a server, and take their time on each way. */
function createServer(delay: () => number) {
  const server = new Y.Doc()
  const card = memoSchema.node('aiMeetingNote', { cardId: 'card' })
  const line = memoSchema.node('paragraph', { id: 'line' }, memoSchema.text('Monday'))
  prosemirrorToYXmlFragment(memoSchema.node('doc', null, [card, line]), server.getXmlFragment('default'))
  const present = new Map<number, object>()

  function send(from: Y.Doc, to: Y.Doc) {
    let last = 0
    const forward = (update: Uint8Array, origin?: unknown) => {
      if (origin === to) return
      last = Math.max(last + 1, Date.now() + delay())
      setTimeout(() => receiveUpdate(to, update, () => Y.applyUpdate(to, update, from)), last - Date.now())
    }
    forward(Y.encodeStateAsUpdate(from))
    from.on('update', forward)
    return () => from.off('update', forward)
  }

  return {
    /** Connects somebody until the returned function is called. */
    join({ yDoc }: Writer) {
      awarenessOf(yDoc).states = present
      present.set(yDoc.clientID, {})
      // The server answers before it hears what was written offline.
      const missed = Y.encodeStateAsUpdate(server)
      receiveUpdate(yDoc, missed, () => Y.applyUpdate(yDoc, missed, server), true)
      const ends = [send(server, yDoc), send(yDoc, server)]
      return () => {
        for (const end of ends) end()
        present.delete(yDoc.clientID)
      }
    },
  }
}

const pass = (time: number) => vi.advanceTimersByTimeAsync(time)

const word = fc.record({ pause: fc.integer({ min: 0, max: 2500 }), beginsLine: fc.boolean() })
const words = fc.array(word, { minLength: 2, maxLength: 8, size: 'max' })
const meeting = fc.record({
  people: fc.tuple(words, words, words),
  movedAt: fc.integer({ min: 1000, max: 20_000 }),
  delays: fc.infiniteStream(fc.integer({ min: 50, max: 300 })),
})

test('three people write notes at once, and find each word once, also when a fourth one moves the card', async () => {
  const findsAll = fc.asyncProperty(meeting, async ({ people, movedAt, delays }) => {
    vi.clearAllTimers()
    const server = createServer(() => delays.next().value)
    const writers = [3, 1, 2].map(clientID => new Writer(clientID))
    const mover = new Writer(4)
    for (const each of [...writers, mover]) server.join(each)
    await pass(1000)
    setTimeout(() => mover.moveCard(), movedAt)
    const written = people.map((words, at) => write(writers[at], words))
    await pass(60_000)
    const lines = (await Promise.all(written)).flat().sort()
    for (const writer of writers) expect(writer.lines.sort()).toEqual(lines)
  })
  await fc.assert(findsAll, randomRuns(100))
})

/** Writes words with pauses between them, in lines of one's own. Returns the lines. */
async function write(writer: Writer, words: { pause: number; beginsLine: boolean }[]) {
  const passed = (time: number) => new Promise(resolve => setTimeout(resolve, time))
  const lines: string[] = []
  for (const [at, { pause, beginsLine }] of words.entries()) {
    await passed(pause)
    const isFirst = !at || beginsLine
    if (isFirst && writer.lines.length) writer.type('\n')
    const text = `${isFirst ? '' : ' '}word${writer.yDoc.clientID}${at}`
    for (const letter of text) {
      writer.type(letter)
      await passed(90)
    }
    lines.push(isFirst ? text : lines.pop() + text)
  }
  return lines
}

test('what somebody wrote who has left stays when a colleague comes back who wrote offline', async () => {
  const server = createServer(() => 50)
  const [anna, mei, haruto] = [1, 2, 3].map(clientID => new Writer(clientID))
  const [leave, , disconnect] = [anna, mei, haruto].map(server.join)
  await pass(1000)
  disconnect()
  for (const letter of 'lamps') anna.type(letter)
  for (const letter of 'ladders') haruto.type(letter)
  await pass(3000)
  leave()
  server.join(haruto)
  await pass(3000)
  for (const each of [mei, haruto]) expect(each.lines.sort()).toEqual(['ladders', 'lamps'])
})

test.each([
  ['a colleague', 0],
  ['the writer', 1],
])(
  'what somebody writes offline joins the notes of others also when %s moves the card',
  async (_who, mover) => {
    const server = createServer(() => 50)
    const writers = [1, 2].map(clientID => new Writer(clientID))
    const [anna, haruto] = writers
    const [, disconnect] = writers.map(server.join)
    await pass(1000)
    disconnect()
    for (const letter of 'ladders') haruto.type(letter)
    writers[mover].moveCard()
    for (const letter of 'lamps') anna.type(letter)
    await pass(3000)
    server.join(haruto)
    await pass(3000)
    for (const each of writers) expect(each.lines.sort()).toEqual(['ladders', 'lamps'])
  },
)

test('a summary that the service writes anew takes the place of the corrected one', async () => {
  const server = createServer(() => 50)
  const anna = new Writer(1, 'summaryContent')
  server.join(anna)
  const summary = (text: string) => ({
    type: 'doc',
    content: [{ type: 'paragraph', content: [{ type: 'text', text }] }],
  })
  await pass(1000)
  anna.write(summary('Lamps'))
  await pass(1000)
  for (const letter of ' and ladders') anna.type(letter)
  await pass(3000)
  expect(anna.lines).toEqual(['Lamps and ladders'])
  anna.write(summary('We need light'))
  await pass(3000)
  expect(anna.lines).toEqual(['We need light'])
})

test('a word being composed is not broken off by what colleagues write, and overwrites none of it', async () => {
  const server = createServer(() => 50)
  const [anna, mei] = [1, 2].map(clientID => new Writer(clientID))
  for (const each of [anna, mei]) server.join(each)
  await pass(1000)
  mei.editor.composing = true
  mei.type('m')
  anna.type('a')
  await pass(5000)
  expect([anna.lines, mei.lines]).toEqual([['a'], ['m']])
  mei.editor.composing = false
  await pass(3000)
  for (const each of [anna, mei]) expect(each.lines.sort()).toEqual(['a', 'm'])
})

test('whoever writes amid a line stays there when a colleague has changed it before and behind', async () => {
  const server = createServer(() => 50)
  const [anna, mei] = [1, 2].map(clientID => new Writer(clientID))
  for (const each of [anna, mei]) server.join(each)
  await pass(1000)
  for (const letter of 'Mei brings lamps') anna.type(letter)
  await pass(3000)
  const { doc, tr } = mei.editor.state
  mei.editor.dispatch(tr.setSelection(TextSelection.create(doc, 'Mei brings '.length + 1)))
  anna.editor.dispatch(anna.editor.state.tr.insertText('Monday: ', 1))
  anna.type('!')
  await pass(1500)
  for (const letter of 'six ') mei.type(letter)
  await pass(3000)
  for (const each of [anna, mei]) expect(each.lines).toEqual(['Monday: Mei brings six lamps!'])
})
