import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { Extension, getSchema, Mark, Node } from '@tiptap/core'
import type { Node as Content, Schema } from '@tiptap/pm/model'
import { TextSelection } from '@tiptap/pm/state'
import StarterKit from '@tiptap/starter-kit'
import fc from 'fast-check'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import * as Y from 'yjs'
import { newToken, people } from '../../../../devhost/people.ts'
import {
  type CollaborationServer,
  createCollaborationServer,
} from '../../../../devhost/services/collaboration/server.ts'
import { createTestNetwork } from '../../../../devhost/services/collaboration/testNetwork.ts'
import { randomRuns } from '../../../common/testing/randomRuns.ts'
import { createSyncClient } from '../connection/syncClient.ts'
import { createHeadlessEditor } from './headlessEditor.ts'
import { historyOf } from './history.ts'
import { crossedMovesIn } from './moves/crossedMoves.ts'
import { bindingPlugins } from './sharedDocumentBinding.ts'

const ids = Extension.create({
  name: 'ids',
  addGlobalAttributes: () => [{ types: ['paragraph', 'heading'], attributes: { id: { default: null } } }],
})
const mention = Node.create({
  name: 'mention',
  group: 'inline',
  inline: true,
  atom: true,
  addAttributes: () => ({ label: { default: '' } }),
})
const schema = getSchema([StarterKit, ids, mention])
const newerSchema = getSchema([
  StarterKit,
  ids,
  mention,
  Node.create({ name: 'hologram', group: 'block', atom: true }),
  Mark.create({ name: 'neon' }),
])

let folder: string
let server: CollaborationServer
beforeAll(() => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'setInterval', 'clearInterval'] })
  folder = mkdtempSync(join(tmpdir(), 'memos-'))
  server = createCollaborationServer(folder)
})
afterAll(async () => {
  const ended = server.end()
  await vi.advanceTimersByTimeAsync(5000)
  await ended
  rmSync(folder, { recursive: true })
  vi.useRealTimers()
  vi.unstubAllGlobals()
})

/** The memos of these tests hold nothing but numbered words. */
const WORD = /‹\d+›/g
const textOf = (content: Content) =>
  content.textBetween(0, content.content.size, '', leaf => leaf.attrs.label ?? '')
const wordsIn = (content: Content): string[] => textOf(content).match(WORD) ?? []
const count = (words: readonly string[], word: string) => words.filter(each => each === word).length

/** What people write into one memo, and what they take out of it. */
class Words {
  private last = 0
  readonly written = new Set<string>()
  readonly removed = new Set<string>()

  next = () => `‹${++this.last}›`

  compare(before: readonly string[], after: readonly string[]) {
    for (const word of after) this.written.add(word)
    for (const word of before) if (count(after, word) < count(before, word)) this.removed.add(word)
  }
}

/** Somebody with the memo open, on a link of their own. Places count through the memo, from the beginning again after its end. */
class Writer {
  readonly document = new Y.Doc()
  readonly network = createTestNetwork(server.accept)
  readonly editor
  private client

  constructor(
    private readonly number: number,
    private readonly memo: string,
    private readonly words: Words,
    private readonly schema: Schema,
    private readonly visit = 0,
    draft?: Uint8Array,
  ) {
    // Who comes first where two write in the same place follows from these.
    this.document.clientID = [3, 1, 2][number] * 2 ** 29 + number + 3 * visit
    crossedMovesIn(this.document)
    if (draft) Y.applyUpdate(this.document, draft, 'host.set')
    this.client = this.connect()
    this.editor = createHeadlessEditor(schema, bindingPlugins(this.document, schema))
  }

  private connect() {
    vi.stubGlobal('WebSocket', this.network.WebSocket)
    const token = newToken(people[this.number])
    return createSyncClient({
      address: 'ws://host/',
      name: this.memo,
      document: this.document,
      token: () => token,
    })
  }

  get content() {
    return this.document.getXmlFragment('default').toString()
  }

  act(deed: Deed, place: number, target = 0) {
    const before = wordsIn(this.editor.state.doc)
    historyOf(this.document).stopCapturing()
    this[deed](place, target)
    this.words.compare(before, wordsIn(this.editor.state.doc))
  }

  /** Puts the caret between two words. */
  private caretTo(place: number) {
    const { doc, tr } = this.editor.state
    const places: number[] = []
    doc.descendants((node, position) => {
      if (node.isTextblock) places.push(position + 1)
      else if (node.isLeaf && node.isInline && !node.isText) places.push(position + 1)
      const words = node.text?.matchAll(WORD) ?? []
      places.push(...Array.from(words, ({ index, 0: word }) => position + index + word.length))
    })
    this.editor.dispatch(tr.setSelection(TextSelection.create(doc, places[place % places.length])))
    return this.editor.state.selection.$head
  }

  type(place: number) {
    this.caretTo(place)
    this.editor.dispatch(this.editor.state.tr.insertText(this.words.next()))
  }

  mention(place: number) {
    const { pos } = this.caretTo(place)
    const { tr, schema } = this.editor.state
    this.editor.dispatch(tr.insert(pos, schema.nodes.mention.create({ label: this.words.next() })))
  }

  typeByLetter(place: number) {
    this.caretTo(place)
    for (const letter of this.words.next()) this.editor.dispatch(this.editor.state.tr.insertText(letter))
  }

  delete(place: number) {
    const { pos, nodeAfter } = this.caretTo(place)
    const length = nodeAfter?.text?.match(WORD)?.[0].length ?? nodeAfter?.nodeSize ?? 0
    this.editor.dispatch(this.editor.state.tr.delete(pos, pos + length))
  }

  split(place: number) {
    const { pos, parent } = this.caretTo(place)
    const attrs = { ...parent.attrs, id: this.words.next() }
    this.editor.dispatch(this.editor.state.tr.split(pos, 1, [{ type: parent.type, attrs }]))
  }

  join(place: number) {
    const $head = this.caretTo(place)
    const before = this.editor.state.doc.resolve($head.before()).nodeBefore
    if (before?.isTextblock) this.editor.dispatch(this.editor.state.tr.join($head.before()))
  }

  retype(place: number) {
    const $head = this.caretTo(place)
    const type = $head.parent.type.name === 'heading' ? 'paragraph' : 'heading'
    const { tr, schema } = this.editor.state
    this.editor.dispatch(tr.setNodeMarkup($head.before(), schema.nodes[type], $head.parent.attrs))
  }

  /** Puts the line into a quote, or takes all out of the one in which it stands. */
  quote(place: number) {
    const $head = this.caretTo(place)
    const { tr, schema } = this.editor.state
    const block = $head.node(1)
    const content = block.isTextblock ? schema.nodes.blockquote.create(null, block) : block.content
    this.editor.dispatch(tr.replaceWith($head.before(1), $head.after(1), content))
  }

  drag(place: number, target: number) {
    const $head = this.caretTo(place)
    const moved = this.editor.state.tr.delete($head.before(1), $head.after(1))
    const gaps = [0]
    moved.doc.forEach((child, position) => void gaps.push(position + child.nodeSize))
    this.editor.dispatch(moved.insert(gaps[target % gaps.length], $head.node(1)))
  }

  undo() {
    historyOf(this.document).undo()
  }

  redo() {
    historyOf(this.document).redo()
  }

  /** Some messages arrive, here or at the server. */
  async deliver(direction: 'up' | 'down', messages: number) {
    for (let sent = 0; sent < messages; sent++) {
      for (const line of this.network.lines) this.network.deliverOne(line, direction)
      await vi.advanceTimersByTimeAsync(0)
    }
  }

  loseLink() {
    this.network.cut()
  }

  goOffline() {
    this.client.disconnect()
  }

  async comeBack() {
    void this.client.connect()
    await vi.advanceTimersByTimeAsync(0)
  }

  /** As after getting a new token. */
  reconnect() {
    this.client.destroy()
    this.client = this.connect()
  }

  /** Closes the page, and opens it again from the draft that the host has kept. */
  reopened(): Writer {
    const draft = Y.encodeStateAsUpdate(this.document)
    this.network.cut()
    this.end()
    return new Writer(this.number, this.memo, this.words, this.schema, this.visit + 1, draft)
  }

  end() {
    this.editor.destroy()
    this.client.destroy()
    this.document.destroy()
  }
}

const DEEDS = [
  'type',
  'mention',
  'delete',
  'split',
  'join',
  'retype',
  'quote',
  'drag',
  'undo',
  'redo',
] as const
type Deed = (typeof DEEDS)[number] | 'typeByLetter'

let memos = 0

/** Lets people write in a new memo, and then hear of everything. */
async function writeTogether(schemas: readonly Schema[], history: (writers: Writer[]) => Promise<void>) {
  const memo = `memo${++memos}`
  const words = new Words()
  const paragraph = (id: string, ...marks: { type: string }[]) => {
    const text = words.next() + words.next()
    return { type: 'paragraph', attrs: { id, mood: 'calm' }, content: [{ type: 'text', text, marks }] }
  }
  const isNewer = schemas.includes(newerSchema)
  const newer = isNewer ? [paragraph('d', { type: 'neon' }), { type: 'hologram' }] : []
  await server.seed(memo, { content: [paragraph('a'), paragraph('b'), paragraph('c'), ...newer] })
  // Until then, the server may still put the memo away.
  await vi.advanceTimersByTimeAsync(3000)

  const writers = schemas.map((schema, number) => new Writer(number, memo, words, schema))
  const settle = async () => {
    for (let round = 0; round < 3; round++) for (const { network } of writers) await network.settle()
  }
  await settle()
  await history(writers)
  for (const writer of writers) {
    await settle()
    await writer.comeBack()
  }
  await settle()
  const contents = writers.map(writer => writer.content)
  const shown = writers.map(({ editor }) => editor.state.doc)
  for (const writer of writers) writer.end()
  await vi.advanceTimersByTimeAsync(3000)

  expect(new Set(contents).size).toBe(1)
  return { content: contents[0], shown, words }
}

const step = fc.record({
  person: fc.nat(2),
  what: fc.oneof(
    { weight: 3, arbitrary: fc.constantFrom(...DEEDS) },
    { weight: 3, arbitrary: fc.constantFrom('up', 'down') },
    { weight: 1, arbitrary: fc.constantFrom('loseLink', 'goOffline', 'comeBack', 'reconnect', 'reopen') },
  ),
  place: fc.noBias(fc.nat(999)),
  target: fc.noBias(fc.nat(999)),
})

type Step = typeof step extends fc.Arbitrary<infer Value> ? Value : never

/** Lets three people take these steps. All end with the same memo, in which what a newer build wrote is untouched. */
async function play(steps: readonly Step[], isNewer = false) {
  // The third has an older build, which must leave alone what it doesn't know.
  const schemas = isNewer ? [newerSchema, newerSchema, schema] : [schema, schema, schema]
  const end = await writeTogether(schemas, async writers => {
    for (const { person, what, place, target } of steps) {
      const writer = writers[person]
      if (what === 'up' || what === 'down') await writer.deliver(what, 1 + (place % 4))
      else if (what === 'loseLink' || what === 'goOffline') writer[what]()
      else if (what === 'comeBack' || what === 'reconnect' || what === 'reopen') {
        // It takes a moment, in which the others hear of what was under way.
        for (const other of writers) if (other !== writer) await other.network.settle()
        if (what === 'reopen') writers[person] = writer.reopened()
        else await writer[what]()
      } else writer.act(what, place, target)
    }
  })
  expect(end.shown[1].eq(end.shown[0])).toBe(true)
  // A newer attribute belongs to the kind of block that it was given to.
  const isRetyped = steps.some(({ what }) => what === 'retype')
  const blocks = isRetyped ? [] : end.content.matchAll(/<paragraph id="[abcd]"[^>]*>/g)
  for (const [block] of blocks) expect(block).toContain('mood="calm"')
  if (isNewer) expect(end.content.match(/<hologram>/g)).toHaveLength(1)
  return end
}

function expectEveryWordOnce({ content, shown, words }: Awaited<ReturnType<typeof play>>) {
  const now = wordsIn(shown[0])
  expect(textOf(shown[0]).replace(WORD, '')).toBe('')
  for (const word of words.written) {
    const times = count(now, word)
    if (times > 1 || (times === 0 && !words.removed.has(word)))
      expect.fail(`${word} ${times} times in ${content}`)
  }
}

test('whatever three people do at once, and whatever their links do, every word stands in the memo once', async () => {
  const steps = fc.array(step, { maxLength: 60, size: 'max' })
  const histories = fc.asyncProperty(steps, fc.boolean(), async (steps, isNewer) =>
    expectEveryWordOnce(await play(steps, isNewer)),
  )
  await fc.assert(histories, randomRuns(300))
})

test.each([
  ['a draft of an earlier visit meets a moved line', '0 goOffline, 0 type 1, 1 retype 1, 0 reopen'],
  ['a draft of an earlier visit has moved a line', '0 goOffline, 0 retype 1, 1 type 1, 0 reopen'],
  ['two join and one splits the same lines', '2 join 266, 1 join 174, 0 split 253, 1 up 1, 2 up 1'],
  [
    'a line with nothing but a mention is outdone',
    '1 retype 661, 0 mention 579, 0 retype 265, 2 delete 658, 1 comeBack, 0 split 296, 0 up 205, 2 down 48, 2 split 783, 2 up 405, 1 retype 804',
  ],
  [
    'two texts come to stand side by side',
    '0 type 190, 2 mention 866, 2 up 373, 1 down 385, 1 join 214, 2 undo, 0 reconnect, 2 reconnect, 0 type 338, 1 delete 560',
  ],
  [
    'repairs could take turns for ever',
    '2 join 916, 1 mention 657, 1 split 814, 1 loseLink, 0 down 475, 2 up 740, 0 down 324, 0 type 159, 1 split 9, 1 comeBack, 0 mention 622, 2 delete 384, 1 drag 603 607, 2 up 402, 1 mention 791, 2 undo',
  ],
  ['a join into a retyped line is never acknowledged', '0 join 6, 2 retype 5, 2 up, 0 up, 0 reconnect'],
  [
    'a mention reaches a dragged line unacknowledged, and is moved on',
    '1 drag 784 571, 1 up, 0 mention 823, 0 up, 0 goOffline, 0 mention 807, 0 retype 357',
  ],
  [
    'a double is moved on before it is taken back',
    '2 join 745, 1 split 732, 2 retype 77, 2 up 2, 1 up, 0 down 3, 0 retype 448',
  ],
  [
    'undo passes over a step of which nothing is left',
    '0 delete 403, 0 retype 952, 2 retype 452, 2 split 610, 1 comeBack, 2 undo',
  ],
  [
    'a text that undo restored is written anew by another',
    '2 mention 918, 0 drag 437 489, 0 retype 851, 0 undo, 2 delete 640, 2 up 3',
  ],
  [
    'the server tells of a deleted line together with the word that was saved from it',
    '2 mention 531, 2 split 537, 1 retype 113, 1 up 3, 2 join 103, 2 up 3, 2 comeBack, 2 join 886, 1 mention 191',
  ],
])('every word stays once when %s', async (_when, history) => {
  expectEveryWordOnce(await play(stepsOf(history)))
})

function stepsOf(history: string): Step[] {
  return history.split(', ').map(each => {
    const [person, what, place = 0, target = 0] = each.split(' ')
    return {
      person: Number(person),
      what: what as Step['what'],
      place: Number(place),
      target: Number(target),
    }
  })
}

test.each<[deed: Deed, place: number, typedAt: number, undone: string, redone: string]>([
  ['drag', 0, 8, '12x|34|56', '34|56|12x'],
  ['retype', 0, 2, '12x|34|56', '12x|34|56'],
  ['split', 4, 6, '12|34x|56', '12|3|4x|56'],
  ['join', 3, 3, '12|3x4|56', '123x4|56'],
])(
  'what somebody writes into a block after this was done to it goes back with it, and forth again: %s',
  async (deed, place, typedAt, undone, redone) => {
    for (const write of ['type', 'mention'] as const) {
      const lines: string[] = []
      await writeTogether([schema, schema], async ([person, other]) => {
        const meet = async () => {
          for (const { network } of [person, other, person]) await network.settle()
        }
        person.act(deed, place, 2)
        await meet()
        other.act(write, typedAt)
        for (const replay of ['undo', 'redo', 'undo'] as const) {
          await meet()
          person.act(replay, 0)
          const texts = person.editor.state.doc.children.map(textOf)
          lines.push(texts.join('|').replace(/‹(\d+)›/g, (_word, number) => (number > 6 ? 'x' : number)))
        }
      })
      expect(lines).toEqual([undone, redone, undone])
    }
  },
)

test('a word that is deleted by one person while another brings it along to a new place stays deleted', async () => {
  const { shown } = await writeTogether([schema, schema, schema], async ([typist, mover, reader]) => {
    typist.act('type', 2)
    await typist.network.settle()
    await reader.network.settle()
    mover.act('drag', 0, 2)
    reader.act('delete', 2)
    await mover.network.settle()
  })
  expect(textOf(shown[0])).toBe('‹3›‹4›‹5›‹6›‹1›‹2›')
})

test.each(['deleted', 'moved'])('a word stays deleted when it was %s in an earlier visit', async deed => {
  const [offline, online] = deed === 'deleted' ? ['delete', 'retype'] : ['retype', 'delete']
  const { shown } = await play(
    stepsOf(`0 goOffline, 0 ${offline} 0, 1 ${online} 0, 1 up, 1 goOffline, 0 reopen`),
  )
  expect(shown[0].firstChild?.toString()).toBe('heading("‹2›")')
})

test('records of moves that make no sense harm nothing', async () => {
  const logged = vi.spyOn(console, 'error')
  const end = await writeTogether([schema, schema], async ([typist, mover]) => {
    const { client, clock } = mover.document.getXmlFragment('default').firstChild!._item!.id
    const circle = [2, [[client, clock, client, clock, 1]], [], []]
    const unknown = [2, [[7, 0, 8, 0, 2 ** 40]], [[7, 0]], []]
    mover.document.getArray('moves').push([null, 'move', [2, [[1]], [], []], circle, unknown])
    typist.act('type', 1)
    mover.act('drag', 0, 2)
  })
  expect(textOf(end.shown[0])).toBe('‹3›‹4›‹5›‹6›‹1›‹7›‹2›')
  expect(logged).not.toHaveBeenCalled()
})

test.each<[deed: Deed, place: number]>([
  ['type', 3],
  ['delete', 3],
  ['mention', 4],
  ['split', 4],
  ['join', 3],
  ['retype', 3],
  ['drag', 3],
])('the caret stays behind its word when somebody does this to its line: %s', async (deed, place) => {
  for (const at of [3, 4, 5]) {
    for (const first of ['word', 'word, unseen', 'deed']) {
      const { shown } = await writeTogether([schema, schema], async ([typist, other]) => {
        typist.act('type', at)
        if (first !== 'deed') await typist.network.settle()
        if (first === 'word') await other.network.settle()
        other.act(deed, place)
        for (const { network } of [other, typist]) await network.settle()
        typist.editor.dispatch(typist.editor.state.tr.insertText('!'))
      })
      const isDeleted = deed === 'delete' && at === 3 && first === 'word'
      if (!isDeleted) expect(textOf(shown[0]), `at ${at}, first the ${first}`).toContain('‹7›!')
    }
  }
})

test.each(['typist', 'mover'])('emoji that the %s brings to a moved block stay whole', async later => {
  const { content } = await writeTogether([schema, schema], async ([typist, mover]) => {
    const emoji = schema.text('😀😁', [schema.mark('bold')])
    typist.editor.dispatch(typist.editor.state.tr.insert(4, emoji))
    mover.act('drag', 0, 2)
    await (later === 'typist' ? mover : typist).network.settle()
  })
  expect(content).toContain('‹1›<bold>😀😁</bold>‹2›')
})

test.each(['split', 'join', 'retype', 'drag'] as const)(
  'a word stays whole when somebody does this to its block while it is typed: %s',
  async deed => {
    for (const place of [3, 4, 5]) {
      for (const lettersBefore of [0, 1, 2, 3]) {
        const { shown } = await writeTogether([schema, schema], async ([typist, other]) => {
          typist.act('typeByLetter', place)
          await typist.deliver('up', lettersBefore)
          other.act(deed, deed === 'split' ? 4 : 3, 0)
          await other.deliver('up', 1)
        })
        expect(textOf(shown[0]).replace(WORD, '')).toBe('')
        expect(wordsIn(shown[0])).toHaveLength(7)
      }
    }
  },
)
