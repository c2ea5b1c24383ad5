import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { Extension, getSchema, Mark, Node } from '@tiptap/core'
import type { Node as Content, Schema } from '@tiptap/pm/model'
import { TextSelection } from '@tiptap/pm/state'
import type { ReplaceStep } from '@tiptap/pm/transform'
import StarterKit from '@tiptap/starter-kit'
import { redo, undo, ySyncPlugin, yUndoPlugin, yUndoPluginKey } from '@tiptap/y-tiptap'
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
import { findBlock } from '../../editing/yjs/relativePositions.ts'
import { createHeadlessEditor } from '../../testing/headlessEditor.ts'
import { moveBlock } from '../../testing/randomEdits.ts'
import { createSyncClient } from '../connection/syncClient.ts'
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

/** What a person writes with: this build, an earlier one that lacks some types, or y-tiptap as it is published. */
type Client = 'ours' | 'older' | 'published'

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

/**
 * The memos of these tests hold nothing but words of two characters, each character used once: a text diff then finds out
 * which word is new.
 */
const WORD = /[\u4e00-\u9fff]{2}/g
const textOf = (content: Content) =>
  content.textBetween(0, content.content.size, '', leaf => leaf.attrs.label ?? '')

class Words {
  private last = 0x4e00
  readonly written: string[] = []
  readonly deleted = new Set<string>()

  next() {
    const word = String.fromCharCode(this.last++, this.last++)
    this.written.push(word)
    return word
  }
}

/** Somebody with the memo open, on a connection of their own. Places count through the memo and start over after its end. */
class Writer {
  readonly yDoc = new Y.Doc()
  readonly network = createTestNetwork(server.accept)
  readonly editor
  private provider

  constructor(
    private readonly number: number,
    private readonly memo: string,
    private readonly words: Words,
    private readonly client: Client,
    private readonly visit = 0,
    draft?: Uint8Array,
  ) {
    // The order of concurrent insertions at one place follows from the client ids.
    this.yDoc.clientID = [3, 1, 2][number] * 2 ** 29 + number + 3 * visit
    if (draft) Y.applyUpdate(this.yDoc, draft, 'host.set')
    this.provider = this.connect()
    this.editor = createHeadlessEditor(this.schema, this.plugins())
  }

  private get schema(): Schema {
    return this.client === 'older' ? schema : newerSchema
  }

  private plugins() {
    if (this.client !== 'published') return bindingPlugins(this.yDoc, this.schema)
    return [ySyncPlugin(this.yDoc.getXmlFragment('default')), yUndoPlugin()]
  }

  private connect() {
    vi.stubGlobal('WebSocket', this.network.WebSocket)
    const token = newToken(people[this.number])
    return createSyncClient({
      address: 'ws://host/',
      name: this.memo,
      yDoc: this.yDoc,
      token: () => token,
    })
  }

  get content() {
    return this.yDoc.getXmlFragment('default').toString()
  }

  act(edit: Edit, place: number, target = 0) {
    yUndoPluginKey.getState(this.editor.state)!.undoManager.stopCapturing()
    this[edit](place, target)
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

  delete(place: number) {
    const { pos, nodeAfter } = this.caretTo(place)
    const length = nodeAfter?.isText ? 2 : (nodeAfter?.nodeSize ?? 0)
    for (const word of nodeAfter?.text?.slice(0, 2).match(WORD) ?? []) this.words.deleted.add(word)
    this.editor.dispatch(this.editor.state.tr.delete(pos, pos + length))
  }

  /** Goes on writing in one block. */
  writeIn(id: string) {
    const word = this.words.next()
    const { position, node } = findBlock(this.editor.state.doc, id)!
    this.editor.dispatch(this.editor.state.tr.insertText(word, position + node.nodeSize - 1))
    return word
  }

  /** Deletes the last word of a block. */
  deleteIn(id: string) {
    const { position, node } = findBlock(this.editor.state.doc, id)!
    const end = position + node.nodeSize - 1
    if (node.content.size) this.editor.dispatch(this.editor.state.tr.delete(end - 2, end))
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
    this.dragAt(this.caretTo(place).pos, target)
  }

  dragBlock(id: string, target: number) {
    this.dragAt(findBlock(this.editor.state.doc, id)!.position + 1, target)
  }

  /** The caret goes along. */
  private dragAt(position: number, target: number) {
    const tr = moveBlock(this.editor.state, position, target)
    const { from } = tr.steps[1] as ReplaceStep
    this.editor.dispatch(tr.setSelection(TextSelection.near(tr.doc.resolve(from + 1))))
  }

  undo() {
    undo(this.editor.state)
  }

  redo() {
    redo(this.editor.state)
  }

  /** Some messages arrive, here or at the server. */
  async deliver(direction: 'up' | 'down', messages: number) {
    for (let sent = 0; sent < messages; sent++) {
      for (const line of this.network.lines) this.network.deliverOne(line, direction)
      await vi.advanceTimersByTimeAsync(0)
    }
  }

  loseConnection() {
    this.network.cut()
  }

  goOffline() {
    this.provider.disconnect()
  }

  async comeBack() {
    void this.provider.connect()
    await vi.advanceTimersByTimeAsync(0)
  }

  /** As after getting a new token. */
  reconnect() {
    this.provider.destroy()
    this.provider = this.connect()
  }

  /** Closes the page, and opens it again from the draft that the host has kept. */
  reopened(): Writer {
    const draft = Y.encodeStateAsUpdate(this.yDoc)
    this.network.cut()
    this.end()
    return new Writer(this.number, this.memo, this.words, this.client, this.visit + 1, draft)
  }

  end() {
    this.editor.destroy()
    this.provider.destroy()
    this.yDoc.destroy()
  }
}

const EDITS = [
  'type',
  'delete',
  'mention',
  'split',
  'join',
  'retype',
  'quote',
  'drag',
  'undo',
  'redo',
] as const
type Edit = (typeof EDITS)[number]

const CONNECTION = ['loseConnection', 'goOffline', 'comeBack', 'reconnect', 'reopen'] as const

let memos = 0

/** Lets people write in a new memo, and then hear of everything. They end with equal copies. */
async function writeTogether(
  clients: readonly Client[],
  history: (writers: Writer[]) => Promise<void>,
  ids: readonly string[] = ['a', 'b', 'c'],
) {
  const memo = `memo${++memos}`
  const words = new Words()
  const paragraph = (id: string, ...marks: { type: string }[]) => {
    const text = words.next() + words.next()
    return { type: 'paragraph', attrs: { id, mood: 'calm' }, content: [{ type: 'text', text, marks }] }
  }
  const newer = clients.includes('older') ? [paragraph('d', { type: 'neon' }), { type: 'hologram' }] : []
  await server.seed(memo, { content: [...ids.map(id => paragraph(id)), ...newer] })
  // Until then, the server may still unload the document.
  await vi.advanceTimersByTimeAsync(3000)

  const writers = clients.map((client, number) => new Writer(number, memo, words, client))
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
  expect(shown[1].eq(shown[0])).toBe(true)
  return { content: contents[0], shown: shown[0], words }
}

const stepWith = (edits: readonly Edit[], connection: readonly (typeof CONNECTION)[number][] = CONNECTION) =>
  fc.record({
    person: fc.nat(2),
    what: fc.oneof(
      { weight: 3, arbitrary: fc.constantFrom(...edits) },
      { weight: 3, arbitrary: fc.constantFrom('up' as const, 'down' as const) },
      ...(connection.length ? [{ weight: 1, arbitrary: fc.constantFrom(...connection) }] : []),
    ),
    place: fc.noBias(fc.nat(999)),
    target: fc.noBias(fc.nat(999)),
  })

type Step = ReturnType<typeof stepWith> extends fc.Arbitrary<infer Value> ? Value : never

async function play(steps: readonly Step[], third: Client) {
  return writeTogether(['ours', 'ours', third], async writers => {
    for (const { person, what, place, target } of steps) {
      const writer = writers[person]
      if (what === 'up' || what === 'down') await writer.deliver(what, 1 + (place % 4))
      else if (what === 'reopen') writers[person] = writer.reopened()
      else if (what === 'loseConnection' || what === 'goOffline') writer[what]()
      else if (what === 'comeBack' || what === 'reconnect') await writer[what]()
      else writer.act(what, place, target)
    }
  })
}

test('whatever three people and their connections do, they end with equal copies, and newer content stays', async () => {
  const steps = fc.array(stepWith(EDITS), { maxLength: 60, size: 'max' })
  const histories = fc.asyncProperty(
    steps,
    fc.constantFrom<Client>('ours', 'older', 'published'),
    async (steps, third) => {
      const { content } = await play(steps, third)
      if (third === 'older') expect(content).toContain('<hologram>')
    },
  )
  await fc.assert(histories, randomRuns(200))
})

test('where three people only type and delete, every word stands in the memo once, also after working offline', async () => {
  const steps = fc.array(stepWith(['type', 'delete']), { maxLength: 60, size: 'max' })
  const histories = fc.asyncProperty(
    steps,
    fc.constantFrom<Client>('ours', 'published'),
    async (steps, third) => {
      const { shown, words } = await play(steps, third)
      const remaining = words.written.filter(word => !words.deleted.has(word))
      expect(textOf(shown).match(WORD)?.sort() ?? []).toEqual(remaining)
    },
  )
  await fc.assert(histories, randomRuns(200))
})

test.each([
  ['one of them moves blocks', false],
  ['each of them moves their own', true],
])('what people write stays in its block, in order, while %s', async (_who, isOwn) => {
  const steps = fc.array(stepWith(['type', 'type', 'delete', 'drag']), { maxLength: 30, size: 'max' })
  const histories = fc.asyncProperty(steps, fc.integer({ min: 2, max: 5 }), async (all, count) => {
    const ids = [...'abcde'].slice(0, count)
    const written = new Map<string, string>()
    const deleted = new Set<string>()
    const textsOf = (memo: Content) => new Map(memo.children.map(line => [line.attrs.id, textOf(line)]))
    const { shown } = await writeTogether(
      ['ours', 'ours', 'ours'],
      async writers => {
        for (const [id, text] of textsOf(writers[0].editor.state.doc)) written.set(id, text)
        for (const { person, what, place, target } of all) {
          const writer = writers[person]
          const own = ids[person % count]
          if (what === 'up' || what === 'down') await writer.deliver(what, 1 + (place % 4))
          else if (what === 'drag' && !isOwn) writers[0].act('drag', place, target)
          else if (person >= count) continue
          else if (what === 'drag') writer.dragBlock(own, target)
          else if (what === 'type') written.set(own, written.get(own) + writer.writeIn(own))
          else if (what === 'delete') {
            writer.deleteIn(own)
            deleted.add(written.get(own)!.slice(-2))
            written.set(own, written.get(own)!.slice(0, -2))
          }
        }
      },
      ids,
    )
    expect(shown.childCount).toBe(count)
    // A word that its writer deletes before the mover has heard of it may come back.
    const remaining = [...textsOf(shown)].map(([id, text]): [string, string] => [
      id,
      (text.match(WORD) ?? []).filter(word => !deleted.has(word)).join(''),
    ])
    expect(new Map(remaining)).toEqual(written)
  })
  await fc.assert(histories, randomRuns(200))
})

test('where three people type and join lines, no word is lost', async () => {
  const steps = fc.array(stepWith(['type', 'join'], []), { maxLength: 40, size: 'max' })
  const histories = fc.asyncProperty(steps, async steps => {
    const { shown, words } = await play(steps, 'ours')
    expect([...new Set(textOf(shown).match(WORD))].sort()).toEqual(words.written)
  })
  await fc.assert(histories, randomRuns(200))
})

test.each<[edit: Edit, place: number]>([
  ['type', 0],
  ['type', 1],
  ['delete', 0],
  ['mention', 2],
])(
  'the caret stays behind its word when somebody else does this in its paragraph: %s at %i',
  async (edit, place) => {
    const { shown } = await writeTogether(['ours', 'ours'], async ([typist, other]) => {
      typist.act('type', 1)
      await typist.network.settle()
      await other.network.settle()
      other.act(edit, place)
      for (const { network } of [other, typist]) await network.settle()
      typist.editor.dispatch(typist.editor.state.tr.insertText('!'))
    })
    expect(textOf(shown)).toContain(`${String.fromCharCode(0x4e00 + 12, 0x4e00 + 13)}!`)
  },
)
