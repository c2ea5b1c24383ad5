import '../src/rizi3/app/features.ts'
import { Editor } from '@tiptap/core'
import { Collaboration } from '@tiptap/extension-collaboration'
import { StarterKit } from '@tiptap/starter-kit'
import { Awareness, applyAwarenessUpdate, encodeAwarenessUpdate } from 'y-protocols/awareness'
import * as Y from 'yjs'
import { base64ToBytes, bytesToBase64 } from '../src/common/base64.ts'
import { startCompanions } from '../src/rizi3/app/editor/companions.ts'
import { createMemoEditor } from '../src/rizi3/app/editor/createMemoEditor.ts'
import { assembleEditorStore } from '../src/rizi3/app/editor/memoOpening.ts'
import { startSaveReports } from '../src/rizi3/collab/saving/documentAttachManager.ts'
import { foldPluginKey } from '../src/rizi3/editing/headings/foldState.ts'
import { buildHeadingOutline } from '../src/rizi3/editing/headings/headingOutline.ts'
import { awarenessOf } from '../src/rizi3/editing/yjs/sharedDocument.ts'
import { normalizeHostProps } from '../src/rizi3/shell/config/hostProps.ts'
import { useEditorStore } from '../src/rizi3/shell/editorStore.ts'

// What memo.bench.ts runs inside the page: the same memo, once with everything that belongs to it and once with Tiptap
// alone.

const PARAGRAPHS = 2000

interface Opened {
  editor: Editor
  memo: Y.Doc
  close(): void
}

function openWhole(stateBase64: string): Opened {
  const props = normalizeHostProps({ docLocalId: 'bench', userId: 'me', editMode: 'offline', stateBase64 })
  void useEditorStore.getState().initFn(props)
  const { yDoc: memo, resetFn } = useEditorStore.getState()
  const editor = createMemoEditor(memo)
  const end = startCompanions({ editor, yDoc: memo })
  for (const paragraph of [PARAGRAPHS / 2 - 5, PARAGRAPHS / 4]) showCaret(memo, paragraph)
  show(editor)
  const close = () => {
    resetFn()
    end()
  }
  return { editor, memo, close }
}

/** Somebody else has selected the beginning of a paragraph. */
function showCaret(memo: Y.Doc, paragraph: number) {
  const text = (memo.getXmlFragment('default').get(paragraph) as Y.XmlElement).get(0) as Y.XmlText
  const [anchor, head] = [0, 20].map(at =>
    Y.relativePositionToJSON(Y.createRelativePositionFromTypeIndex(text, at)),
  )
  const other = new Awareness(new Y.Doc())
  other.setLocalState({ user: { name: 'Anna', color: '#2f7d4f' }, cursor: { anchor, head } })
  applyAwarenessUpdate(awarenessOf(memo), encodeAwarenessUpdate(other, [other.clientID]), 'network')
  other.destroy()
}

function openBare(stateBase64: string): Opened {
  const memo = new Y.Doc()
  Y.applyUpdate(memo, base64ToBytes(stateBase64))
  const extensions = [StarterKit.configure({ undoRedo: false }), Collaboration.configure({ document: memo })]
  const editor = new Editor({ extensions })
  show(editor)
  return { editor, memo, close: () => editor.destroy() }
}

function show(editor: Editor) {
  document.body.append(editor.view.dom)
  editor.view.updateRoot()
  void editor.view.dom.offsetHeight
}

function typeLetter({ editor }: Opened) {
  editor.view.dispatch(editor.state.tr.insertText('x'))
  void editor.view.dom.offsetHeight
}

/** Gives each letter of somebody else's, as it arrives. */
function somebodyElse(stateBase64: string): () => Uint8Array {
  const memo = new Y.Doc()
  Y.applyUpdate(memo, base64ToBytes(stateBase64))
  const text = (memo.getXmlFragment('default').get(PARAGRAPHS / 4) as Y.XmlElement).get(0) as Y.XmlText
  return () => {
    const before = Y.encodeStateVector(memo)
    text.insert(5, 'y')
    return Y.encodeStateAsUpdate(memo, before)
  }
}

function timeOf(action: () => void): number {
  const start = performance.now()
  action()
  return performance.now() - start
}

/** Times in ms, of the whole memo and of Tiptap alone. */
export interface Times {
  whole: number[]
  bare: number[]
}

/** Both take turns in going first. */
async function compare(rounds: number, time: (open: typeof openWhole) => number): Promise<Times> {
  const times: Times = { whole: [], bare: [] }
  for (let round = 0; round < rounds; round++) {
    for (const isWhole of round % 2 ? [true, false] : [false, true]) {
      times[isWhole ? 'whole' : 'bare'].push(time(isWhole ? openWhole : openBare))
      await pause()
    }
  }
  return times
}

const pause = () => new Promise(over => setTimeout(over, 20))

/** Makes every hundredth line a heading, so that a memo has sections. */
function addHeadings({ state, view }: Editor) {
  const transaction = state.tr
  state.doc.forEach((_block, position, index) => {
    if (index % 100 === 0) transaction.setNodeMarkup(position, state.schema.nodes.heading, { level: 1 })
  })
  view.dispatch(transaction)
}

/** Folds ten sections and searches for what stands in every line. */
function foldAndSearch({ state, view, commands }: Editor) {
  const ids = buildHeadingOutline(state.doc).map(heading => heading.id)
  view.dispatch(state.tr.setMeta(foldPluginKey, { type: 'set', ids: ids.slice(0, 10) }))
  commands.setSearchTerm('somebody else')
}

type Kind =
  | 'opening'
  | 'keystroke'
  | 'remoteKeystroke'
  | 'searchedKeystroke'
  | 'formatting'
  | 'openingWithCards'
  | 'keystrokeWithCards'

export async function measureMemo(): Promise<Record<Kind, Times>> {
  assembleEditorStore()
  startSaveReports()
  console.log = () => {}
  const state = longMemo()

  const opening = await compare(40, open => {
    let opened: Opened
    const time = timeOf(() => {
      opened = open(state)
    })
    opened!.close()
    return time
  })

  const openedBy = new Map([openWhole, openBare].map(open => [open, open(state)]))
  for (const { editor } of openedBy.values()) {
    editor.view.focus()
    editor.commands.setTextSelection(editor.state.doc.content.size / 2)
  }
  const keystroke = await compare(80, open => timeOf(() => typeLetter(openedBy.get(open)!)))
  const nextLetter = new Map([openWhole, openBare].map(open => [open, somebodyElse(state)]))
  const remoteKeystroke = await compare(80, open => {
    const letter = nextLetter.get(open)!()
    const { memo, editor } = openedBy.get(open)!
    return timeOf(() => {
      Y.applyUpdate(memo, letter, 'somebody else')
      void editor.view.dom.offsetHeight
    })
  })

  for (const { editor } of openedBy.values()) addHeadings(editor)
  foldAndSearch(openedBy.get(openWhole)!.editor)
  const searchedKeystroke = await compare(80, open => timeOf(() => typeLetter(openedBy.get(open)!)))
  const formatting = await compare(10, open => {
    const { editor } = openedBy.get(open)!
    const toggleAll = () => editor.chain().selectAll().toggleBold().run()
    return timeOf(() => toggleAll() && toggleAll())
  })
  for (const { close } of openedBy.values()) close()
  return {
    opening,
    keystroke,
    remoteKeystroke,
    searchedKeystroke,
    formatting,
    ...(await compareCards(state)),
  }
}

/** The memo with 200 cards among its paragraphs, against the same memo without them. */
async function compareCards(
  plain: string,
): Promise<Pick<Record<Kind, Times>, 'openingWithCards' | 'keystrokeWithCards'>> {
  const withCards = longMemo(200)
  const openingWithCards: Times = { whole: [], bare: [] }
  const keystrokeWithCards: Times = { whole: [], bare: [] }
  for (let round = 0; round < 24; round++) {
    for (const hasCards of round % 2 ? [true, false] : [false, true]) {
      const which = hasCards ? 'whole' : 'bare'
      let opened: Opened
      openingWithCards[which].push(
        timeOf(() => {
          opened = openWhole(hasCards ? withCards : plain)
        }),
      )
      const { editor, close } = opened!
      editor.view.focus()
      editor.commands.setTextSelection(editor.state.doc.content.size / 2)
      // What pictures and cards do near the viewport has had its time.
      await new Promise(over => setTimeout(over, 100))
      for (let letter = 0; letter < 5; letter++)
        keystrokeWithCards[which].push(timeOf(() => typeLetter(opened)))
      close()
      await pause()
    }
  }
  return { openingWithCards, keystrokeWithCards }
}

const CARDS: readonly (readonly [type: string, attributes: Record<string, string | number>])[] = [
  ['image', { src: '/files/picture/900x500/Bench.svg', width: 400, align: 'center', desc: 'A caption' }],
  ['fileCard', { url: 'https://files.orvik.com/a.pdf', fileName: 'Plan.pdf', fileSize: 2000 }],
  ['memoBlot', { title: 'Another memo', content: 'What it says' }],
  ['mailBlot', { title: 'A mail', content: 'What it says' }],
  ['video', { url: 'https://files.orvik.com/a.mp4', fileName: 'Tour.mp4', fileSize: 2000 }],
]

export function longMemo(cards = 0, paragraphs = PARAGRAPHS): string {
  const memo = new Y.Doc()
  const blocks = Array.from({ length: paragraphs }, (_, at) => {
    const block = new Y.XmlElement('paragraph')
    block.setAttribute('id', `paragraph-${at}`)
    block.insert(0, [
      new Y.XmlText(`${at}. Somebody wrote this line, and somebody else may still change it.`),
    ])
    return block
  })
  for (let card = 0; card < cards; card++) {
    const [type, attributes] = CARDS[card % CARDS.length]
    const block = new Y.XmlElement<Record<string, string | number>>(type)
    for (const [name, value] of Object.entries({ id: `card-${card}`, ...attributes }))
      block.setAttribute(name, value)
    blocks.splice(card * 11, 0, block as Y.XmlElement)
  }
  memo.getXmlFragment('default').push(blocks)
  return bytesToBase64(Y.encodeStateAsUpdate(memo))
}
