import '../src/rizi3/app/features.ts'
import { Editor } from '@tiptap/core'
import { Collaboration } from '@tiptap/extension-collaboration'
import { StarterKit } from '@tiptap/starter-kit'
import { createRoot, type Root } from 'react-dom/client'
import * as Y from 'yjs'
import { base64ToBytes } from '../src/common/base64.ts'
import { assembleEditorStore } from '../src/rizi3/app/editor/memoOpening.ts'
import { EditorLayout } from '../src/rizi3/app/layout/EditorLayout.tsx'
import pageStyles from '../src/rizi3/app/layout/page.css?inline'
import documentStyles from '../src/rizi3/editing/document.css?inline'
import editorStyles from '../src/rizi3/editing/editor.css?inline'
import { getHostProps, updateHostProps } from '../src/rizi3/shell/config/hostConfiguration.ts'
import { useEditorStore } from '../src/rizi3/shell/editorStore.ts'
import { setContacts } from '../src/rizi3/shell/services/contacts.ts'
import { rankMentionCandidates } from '../src/rizi3/tools/mentions/mentionSearch.ts'
import { getSpelledContacts } from '../src/rizi3/tools/mentions/spelledContacts.ts'
import { addStyles } from '../src/rizi3/ui/styleRoot.ts'
import { longMemo } from './memoBenchPage.ts'

// What writing.bench.ts runs inside the page: a long memo in its whole frame, as a desktop user has it.

const KEYS = 60
const FAMILY_NAMES = '王李张刘陈杨黄赵吴周徐孙马朱胡郭何高林罗'
const GIVEN_NAMES = '伟芳娜敏静丽强磊军洋勇艳杰娟涛明超秀霞平'

/** Times in ms. */
export async function measureWriting(): Promise<Record<'framed' | 'bare', number[]>> {
  // What a key defers to the next frame belongs to it, but not the wait for that frame.
  window.requestAnimationFrame = callback => Number(setTimeout(() => callback(performance.now())))
  console.log = () => {}
  const framed = await openFramed(longMemo())
  const bare = openBare()
  const letter = (editor: Editor) => () => editor.view.dispatch(editor.state.tr.insertText('x'))
  const times = { framed: [] as number[], bare: [] as number[] }
  for (let round = 0; round < KEYS; round++)
    for (const [kind, editor] of round % 2 ? entries(framed, bare) : entries(framed, bare).reverse()) {
      editor.view.focus()
      times[kind].push(await timeOf(letter(editor)))
    }
  return times
}

/** Opens the long memo for somebody who has 5,000 contacts. */
export async function openWithPeople() {
  console.log = () => {}
  const editor = await openFramed(longMemo())
  setContacts(
    Array.from({ length: 5000 }, (_, index) => {
      const name = [
        FAMILY_NAMES[index % 20],
        GIVEN_NAMES[((index / 20) % 20) | 0],
        GIVEN_NAMES[(index / 400) | 0],
      ]
      return { id: String(index), label: name.join(''), avatar: '' }
    }),
  )
  // The first list has the names spelled, beside the writing.
  editor.chain().setTextSelection(editor.state.doc.content.size).splitBlock().run()
  editor.view.focus()
  editor.view.dispatch(editor.state.tr.insertText('@'))
  while (!rankMentionCandidates('wang', getSpelledContacts()).length) await pause(100)
}

const entries = (framed: Editor, bare: Editor) =>
  [
    ['framed', framed],
    ['bare', bare],
  ] as ['framed' | 'bare', Editor][]

let frame: Root | undefined

/** Opens a memo as a desktop user has it, with everything around the text. */
export async function openFramed(stateBase64: string): Promise<Editor> {
  for (const styles of [documentStyles, editorStyles, pageStyles]) addStyles(styles, 'document')
  assembleEditorStore()
  updateHostProps({
    docLocalId: 'bench',
    userId: 'me',
    device: 'PC',
    editMode: 'offline',
    stateBase64,
  })
  await useEditorStore.getState().initFn(getHostProps()!)
  const place = document.body.appendChild(document.createElement('div'))
  place.style.height = '600px'
  frame = createRoot(place)
  frame.render(<EditorLayout />)
  while (!useEditorStore.getState().editor?.view.dom.isConnected) await pause(20)
  // What loads on demand is there before anybody writes.
  await pause(2000)
  const editor = useEditorStore.getState().editor!
  editor.commands.setTextSelection(Math.floor(editor.state.doc.content.size / 2))
  return editor
}

/** Closes what `openFramed` opened. A frame that stays would open the next memo, too, in an editor that nobody sees. */
export function closeFramed() {
  frame?.unmount()
  useEditorStore.getState().resetFn()
  document.body.replaceChildren()
}

function openBare(): Editor {
  const memo = new Y.Doc()
  Y.applyUpdate(memo, base64ToBytes(longMemo()))
  const extensions = [StarterKit.configure({ undoRedo: false }), Collaboration.configure({ document: memo })]
  const place = document.body.appendChild(document.createElement('div'))
  Object.assign(place.style, { height: '600px', overflow: 'auto' })
  const editor = new Editor({ extensions, element: place })
  editor.commands.setTextSelection(Math.floor(editor.state.doc.content.size / 2))
  return editor
}

/** Until the page has done everything that follows from the action, and laid itself out. */
export async function timeOf(action: () => void): Promise<number> {
  await pause(20)
  const start = performance.now()
  action()
  void document.body.offsetHeight
  for (let turn = 0; turn < 4; turn++) await nextTask()
  void document.body.offsetHeight
  return performance.now() - start
}

function nextTask(): Promise<void> {
  return new Promise(over => {
    const { port1, port2 } = new MessageChannel()
    port1.onmessage = () => {
      port1.close()
      over()
    }
    port2.postMessage(null)
  })
}

export const pause = (time: number) => new Promise(over => setTimeout(over, time))
