import { Editor, getSchema } from '@tiptap/core'
import { Collaboration } from '@tiptap/extension-collaboration'
import { TableKit, updateColumns } from '@tiptap/extension-table'
import { Node } from '@tiptap/pm/model'
import { StarterKit } from '@tiptap/starter-kit'
import { prosemirrorToYXmlFragment } from '@tiptap/y-tiptap'
import * as Y from 'yjs'
import { base64ToBytes, bytesToBase64 } from '../src/common/base64.ts'
import { createBlockId } from '../src/rizi3/editing/blockIds.ts'
import { EditorExtensionKit } from '../src/rizi3/kits/documentKit.ts'
import { openFramed, pause, timeOf } from './writingBenchPage.tsx'

// What tables.bench.ts runs inside the page: the largest table that a memo can hold, with its handles.

const [ROWS, COLUMNS] = [100, 200]
const ROUNDS = 20

/** Times in ms. */
interface TableTimes {
  typing: number[]
  bareTyping: number[]
  pointing: number[]
  dragging: number[]
  bareLayout: number[]
}

export async function measureTables(): Promise<TableTimes> {
  window.requestAnimationFrame = callback => Number(setTimeout(() => callback(performance.now())))
  console.log = () => {}
  const memo = fullTable()
  const framed = await openFramed(memo)
  const bare = openBare(memo)
  const times: TableTimes = { typing: [], bareTyping: [], pointing: [], dragging: [], bareLayout: [] }
  const letter = (editor: Editor) => () => editor.view.dispatch(editor.state.tr.insertText('x'))

  const cells = framed.view.dom.querySelectorAll('td')
  const point = (cell: Element) => () =>
    void cell.dispatchEvent(new MouseEvent('mousemove', { bubbles: true, composed: true }))
  point(cells[0])()
  while (!framed.view.dom.querySelector('[data-resize]')) await pause(50)
  await pause(1000)
  for (let round = 0; round < ROUNDS; round++) {
    for (const [kind, editor] of [
      ['typing', framed],
      ['bareTyping', bare],
    ] as const) {
      editor.commands.setTextSelection(5)
      times[kind].push(await timeOf(letter(editor)))
    }
    times.pointing.push(await timeOf(point(cells[round * 3])))
  }

  const border = framed.view.dom.querySelector('[data-resize="1"]')!
  border.setPointerCapture = () => {}
  const { left } = border.getBoundingClientRect()
  const drag = (type: string, clientX: number) =>
    border.dispatchEvent(new PointerEvent(type, { clientX, bubbles: true, pointerType: 'mouse', button: 0 }))
  drag('pointerdown', left)
  const element = bare.view.dom.querySelector('table')!
  const resize = (width: number) =>
    updateColumns(bare.state.doc.firstChild!, element.querySelector('colgroup')!, element, 50, 1, width)
  for (let round = 0; round < ROUNDS; round++) {
    times.dragging.push(await timeOf(() => void drag('pointermove', left + round * 3)))
    times.bareLayout.push(await timeOf(() => resize(180 + round * 3)))
  }
  drag('lostpointercapture', left)
  return times
}

function fullTable(): string {
  const id = () => ({ id: createBlockId() })
  const cell = () => ({
    type: 'tableCell',
    attrs: { ...id(), colwidth: [180] },
    content: [{ type: 'paragraph', attrs: id(), content: [{ type: 'text', text: 'cell' }] }],
  })
  const row = () => ({
    type: 'tableRow',
    attrs: id(),
    content: Array.from({ length: COLUMNS }, cell),
  })
  const table = { type: 'table', attrs: id(), content: Array.from({ length: ROWS }, row) }
  const schema = getSchema(EditorExtensionKit({ undoRedo: false }))
  const doc = Node.fromJSON(schema, { type: 'doc', content: [table, { type: 'paragraph', attrs: id() }] })
  const memo = new Y.Doc()
  prosemirrorToYXmlFragment(doc, memo.getXmlFragment('default'))
  return bytesToBase64(Y.encodeStateAsUpdate(memo))
}

function openBare(memo: string): Editor {
  const document = new Y.Doc()
  Y.applyUpdate(document, base64ToBytes(memo))
  const place = window.document.body.appendChild(window.document.createElement('div'))
  Object.assign(place.style, { height: '600px', overflow: 'auto' })
  return new Editor({
    element: place,
    extensions: [StarterKit.configure({ undoRedo: false }), TableKit, Collaboration.configure({ document })],
  })
}
