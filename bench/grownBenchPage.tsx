import '../src/rizi3/app/features.ts'
import { type Editor, getSchema, type JSONContent } from '@tiptap/core'
import { prosemirrorJSONToYXmlFragment } from '@tiptap/y-tiptap'
import { createRoot } from 'react-dom/client'
import * as Y from 'yjs'
import { samples } from '../devhost/content/samples.ts'
import { bytesToBase64 } from '../src/common/base64.ts'
import { EditorLayout } from '../src/rizi3/app/layout/EditorLayout.tsx'
import { configureGrid } from '../src/rizi3/grid/core/runtime.ts'
import { buildContent } from '../src/rizi3/grid/ui/content/buildContent.ts'
import { EditorExtensionKit } from '../src/rizi3/kits/documentKit.ts'
import { getHostProps, updateHostProps } from '../src/rizi3/shell/config/hostConfiguration.ts'
import { useEditorStore } from '../src/rizi3/shell/editorStore.ts'
import { closeFramed, openFramed, pause } from './writingBenchPage.tsx'

// What grown.bench.ts runs inside the page: a memo as it is after two years, in its whole frame.

const LINES = 3000
const OPENINGS = 5
const COPIES = 20
/** Of a database. */
const ROWS = 5000

/** After how many lines there is another one of each. */
const BLOCKS: Readonly<Record<string, number>> = {
  image: 20,
  codeDiagram: 100,
  katexBlock: 100,
  table: 150,
  gridTable: 600,
}

/** Times in ms. */
type Times<Kind extends string> = Record<Kind, number[]>

let editor: Editor
let keys: Readonly<Record<string, () => void>>

/** Leaves the grown memo open. */
export async function measureOpening(): Promise<Times<'grown' | 'plain'>> {
  console.log = () => {}
  const states = { grown: grownMemo(true), plain: grownMemo(false) }
  // Loads what belongs to the blocks, and gives them what the samples lack, such as the ids in cells.
  await openFramed(states.grown)
  states.grown = bytesToBase64(Y.encodeStateAsUpdate(useEditorStore.getState().yDoc))
  closeFramed()

  const opening: Times<'grown' | 'plain'> = { grown: [], plain: [] }
  for (let round = 0; round < OPENINGS; round++)
    for (const kind of ['plain', 'grown'] as const) opening[kind].push(await timeOfOpening(states[kind]))

  editor = await openFramed(states.grown)
  const place = document.body.appendChild(document.createElement('div'))
  Object.assign(place.style, { height: '600px', overflow: 'auto' })
  const element = place.appendChild(editor.view.dom.cloneNode(true) as HTMLElement)
  const line = element.children[Math.floor(element.children.length / 2)]
  const text = document.createTreeWalker(line, NodeFilter.SHOW_TEXT).nextNode() as Text
  keys = {
    letterInMemo: () => editor.view.dispatch(editor.state.tr.insertText('x')),
    letterInElement: () => text.insertData(5, 'x'),
    enterInMemo: () => editor.commands.splitBlock(),
    enterInElement: () => line.after(line.cloneNode(true)),
  }
  return opening
}

/** Until what the key changed is on the screen. */
export async function press(key: string) {
  keys[key]()
  await new Promise<void>(over => requestAnimationFrame(() => setTimeout(over)))
}

export async function measureCopying(): Promise<Times<'all' | 'withoutDatabases'>> {
  const { tr, doc } = editor.state
  const databases: number[] = []
  doc.forEach((node, at) => {
    if (node.type.name === 'gridTable') databases.unshift(at)
  })
  for (const at of databases) tr.setNodeAttribute(at, 'tableId', `table-${at}`)
  editor.view.dispatch(tr)
  showRowsEverywhere()
  const all = await timesOfCopies()
  editor.view.dispatch(databases.reduce((deletion, at) => deletion.delete(at, at + 1), editor.state.tr))
  return { all, withoutDatabases: await timesOfCopies() }
}

async function timesOfCopies(): Promise<number[]> {
  const times: number[] = []
  editor.commands.selectAll()
  for (let copy = 0; copy < COPIES; copy++) {
    // One at a time, as people copy: the next one doesn't pay for what the last one left behind.
    await pause(50)
    const event = new ClipboardEvent('copy', { clipboardData: new DataTransfer(), cancelable: true })
    const start = performance.now()
    editor.view.dom.dispatchEvent(event)
    times.push(performance.now() - start)
  }
  return times
}

/** Has each database show its rows, as once it has been in view. */
function showRowsEverywhere() {
  const fields = ['name', 'size', 'state', 'owner', 'notes'].map(name => {
    return { fieldId: name, name, uidt: 'SINGLE_LINE_TEXT', tableId: 'table' }
  })
  const records = Array.from({ length: ROWS }, (_, row) => {
    const values = fields.map(({ name }) => [name, `${name} of row ${row}`])
    return { rowId: `row-${row}`, ...Object.fromEntries(values) }
  })
  configureGrid({
    mountedTableContent: () => ({ contentAs: format => buildContent({ fields, records }, format) }),
  })
}

async function timeOfOpening(stateBase64: string): Promise<number> {
  const place = document.body.appendChild(document.createElement('div'))
  place.style.height = '600px'
  const root = createRoot(place)
  const start = performance.now()
  updateHostProps({ ...getHostProps(), stateBase64 })
  await useEditorStore.getState().initFn(getHostProps()!)
  root.render(<EditorLayout />)
  while (!useEditorStore.getState().editor?.view.dom.isConnected) await pause(0)
  await nextPicture()
  const time = performance.now() - start
  await pause(500)
  root.unmount()
  useEditorStore.getState().resetFn()
  place.remove()
  return time
}

const nextPicture = () =>
  new Promise<void>(over => requestAnimationFrame(() => requestAnimationFrame(() => over())))

/** A colleague writes so many letters in the middle of the memo. */
export async function writeAsColleague(letters: number) {
  const { yDoc, editor } = useEditorStore.getState()
  const other = new Y.Doc()
  Y.applyUpdate(other, Y.encodeStateAsUpdate(yDoc))
  const memo = other.getXmlFragment('default')
  const line = memo.get(Math.floor(memo.length / 2) + 1) as Y.XmlElement
  const text = line.get(0) as Y.XmlText
  for (let letter = 0; letter < letters; letter++) {
    const before = Y.encodeStateVector(other)
    text.insert(3, 'y')
    Y.applyUpdate(yDoc, Y.encodeStateAsUpdate(other, before), 'somebody else')
    if (letter % 20 === 0) await pause(0)
  }
  other.destroy()
  return (editor as Editor).state.doc.childCount
}

function grownMemo(hasBlocks: boolean): string {
  const all = samples.flatMap(({ content }) => content) as JSONContent[]
  const sample = (type: string) => all.find(block => block.type === type)!
  const content: JSONContent[] = []
  for (let line = 0; line < LINES; line++) {
    const text = `${line}. Somebody wrote this line, and somebody else may still change it.`
    content.push({ type: 'paragraph', attrs: { id: `line-${line}` }, content: [{ type: 'text', text }] })
    if (!hasBlocks) continue
    for (const [type, every] of Object.entries(BLOCKS)) {
      const { attrs, ...block } = sample(type)
      if (line % every === every - 1) content.push({ ...block, attrs: { ...attrs, id: `${type}-${line}` } })
    }
  }
  const memo = new Y.Doc()
  const schema = getSchema(EditorExtensionKit())
  prosemirrorJSONToYXmlFragment(schema, { type: 'doc', content }, memo.getXmlFragment('default'))
  return bytesToBase64(Y.encodeStateAsUpdate(memo))
}
