import '../src/rizi3/app/features.ts'
import { type Editor, getSchema, type JSONContent } from '@tiptap/core'
import { prosemirrorJSONToYXmlFragment } from '@tiptap/y-tiptap'
import { createRoot } from 'react-dom/client'
import * as Y from 'yjs'
import { samples } from '../devhost/content/samples.ts'
import { bytesToBase64 } from '../src/common/base64.ts'
import { EditorLayout } from '../src/rizi3/app/layout/EditorLayout.tsx'
import { useLiveThreads } from '../src/rizi3/comments/threads/liveThreads.ts'
import { useSelectComments } from '../src/rizi3/comments/threads/selectComments.ts'
import { configureGrid } from '../src/rizi3/grid/core/runtime.ts'
import { buildContent } from '../src/rizi3/grid/ui/content/buildContent.ts'
import { EditorExtensionKit } from '../src/rizi3/kits/documentKit.ts'
import { getHostProps, updateHostProps } from '../src/rizi3/shell/config/hostConfiguration.ts'
import { useEditorStore } from '../src/rizi3/shell/editorStore.ts'
import { threadIn } from './commentsBenchPage.ts'
import { closeFramed, openFramed, pause } from './writingBenchPage.tsx'

// What grown.bench.ts runs inside the page: a memo as it is after two years, in its whole frame.

const LINES = 3000
const THREADS = 50
const OPENINGS = 5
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
  const threads = Array.from({ length: THREADS }, (_, at) =>
    threadIn(editor, at * Math.floor(LINES / THREADS)),
  )
  useSelectComments.setState({ threads })
  while (useLiveThreads.getState().live.length < THREADS) await pause(50)
  editor.commands.focus()
  return opening
}

/** The memo's text as HTML. */
export const htmlOfMemo = () => editor.view.dom.outerHTML

/** Puts the same content into an editable element in which no editor listens, in the place of a memo. */
export async function openElement(html: string) {
  console.log = () => {}
  document.body.replaceChildren()
  const { view } = await openFramed(grownMemo(false))
  const place = view.dom.parentElement!
  view.dom.outerHTML = html
  const element = place.querySelector<HTMLElement>('.ProseMirror')!
  const line = element.children[Math.floor(element.children.length / 2)]
  const text = document.createTreeWalker(line, NodeFilter.SHOW_TEXT).nextNode()
  line.scrollIntoView({ block: 'center' })
  element.focus()
  getSelection()!.collapse(text, 5)
  // What was still loading would turn for ever.
  for (const animation of document.getAnimations()) animation.cancel()
}

/** Selects the whole memo, to copy it, and gives each database an id of its own. */
export function prepareCopying() {
  const { tr, doc } = editor.state
  doc.forEach((node, at) => {
    if (node.type.name === 'gridTable') tr.setNodeAttribute(at, 'tableId', `table-${at}`)
  })
  editor.view.dispatch(tr)
  editor.commands.selectAll()
}

/** Copies the memo, with the rows of its databases as once they have been in view, or without any. */
export async function copy(hasRows: boolean) {
  const fields = ['name', 'size', 'state', 'owner', 'notes'].map(name => {
    return { fieldId: name, name, uidt: 'SINGLE_LINE_TEXT', tableId: 'table' }
  })
  const records = Array.from({ length: hasRows ? ROWS : 0 }, (_, row) => {
    const values = fields.map(({ name }) => [name, `${name} of row ${row}`])
    return { rowId: `row-${row}`, ...Object.fromEntries(values) }
  })
  configureGrid({
    mountedTableContent: () => ({ contentAs: format => buildContent({ fields, records }, format) }),
  })
  // One at a time, as people copy: the next one doesn't pay for what the last one left behind.
  await pause(50)
  const event = new ClipboardEvent('copy', { clipboardData: new DataTransfer(), cancelable: true })
  editor.view.dom.dispatchEvent(event)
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
