import '../features.ts'
import { Node as BlockNode, type Editor } from '@tiptap/core'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import * as Y from 'yjs'
import { bytesToBase64 } from '../../../common/base64.ts'
import { handleInsertMedia } from '../../blocks/files/insertMedia.ts'
import { undoManagerOf } from '../../collab/binding/undoManager.ts'
import { resumeFocusEffects, suppressFocusEffects } from '../../editing/focus/focusGuards.ts'
import { pageSelection } from '../../editing/selection/pageSelection.ts'
import { recordLocalId } from '../../editing/yjs/sharedDocument.ts'
import { EditorExtensionKit } from '../../kits/documentKit.ts'
import { normalizeHostProps } from '../../shell/config/hostProps.ts'
import { createInitialEditorState, useEditorStore } from '../../shell/editorStore.ts'
import { setLang } from '../../shell/i18n.ts'
import { openTestContainer } from '../../testing/testContainer.ts'
import { startCompanions } from './companions.ts'
import { createMemoEditor } from './createMemoEditor.ts'
import { createPageEditor } from './createPageEditor.ts'
import { applyHostState } from './hostState.ts'
import { assembleEditorStore } from './memoOpening.ts'

const host = openTestContainer({ _name: 'memo' })
assembleEditorStore()
let ends: (() => void)[] = []

beforeEach(() => {
  useEditorStore.setState(createInitialEditorState())
  ends = []
})

afterEach(() => {
  for (const end of ends) end()
  document.body.replaceChildren()
  vi.restoreAllMocks()
})

/** Opens a memo as the page does, without a server. */
function open(props: Record<string, unknown> = {}, memo = new Y.Doc(), place: Node = document.body): Editor {
  useEditorStore.setState({ yDoc: memo, hostProps: normalizeHostProps({ docLocalId: 'memo', ...props }) })
  const editor = createMemoEditor(memo)
  place.appendChild(editor.view.dom)
  editor.view.updateRoot()
  ends.push(startCompanions({ editor, yDoc: memo }))
  return editor
}

const change = (props: Record<string, unknown>) =>
  useEditorStore.setState({ hostProps: normalizeHostProps({ docLocalId: 'memo', ...props }) })

function memoWith(...texts: string[]) {
  const memo = new Y.Doc()
  const blocks = texts.map(text => {
    const block = new Y.XmlElement('paragraph')
    block.insert(0, [new Y.XmlText(text)])
    return block
  })
  memo.getXmlFragment('default').push(blocks)
  return memo
}

const stateOf = (memo: Y.Doc) => bytesToBase64(Y.encodeStateAsUpdate(memo))
const textOf = (memo: Y.Doc) =>
  memo
    .getXmlFragment('default')
    .toString()
    .replace(/ id="[^"]*"/g, '')

test('a memo can be edited exactly while everything permits it', () => {
  const editor = open({ auth: 2 })
  const blockers: [string, () => void, () => void][] = [
    ['forced by the host', () => change({ auth: 2, forceReadonly: true }), () => change({ auth: 2 })],
    ['another right', () => change({ auth: 3 }), () => change({ auth: 1 })],
    ['a right that is left empty later', () => change({ auth: 3 }), () => change({ auth: '' })],
    [
      'the permission',
      () => useEditorStore.setState({ permissionReadOnly: true }),
      () => useEditorStore.setState({ permissionReadOnly: false }),
    ],
    [
      'newer content',
      () => useEditorStore.setState({ compatBlocked: true }),
      () => useEditorStore.setState({ compatBlocked: false }),
    ],
    [
      'the server',
      () => useEditorStore.setState({ provider: { authorizedScope: 'readonly' } as never }),
      () => useEditorStore.setState({ provider: null }),
    ],
  ]
  for (const [what, block, release] of blockers) {
    block()
    expect(editor.isEditable, what).toBe(false)
    release()
    expect(editor.isEditable, what).toBe(true)
  }
  expect(window.editor).toBe(editor)
})

test('an open memo follows the language of its host', async () => {
  const editor = open()
  const { dom } = editor.view
  const texts = () => [
    dom.ariaLabel,
    dom.querySelector<HTMLElement>('[data-placeholder]')?.dataset.placeholder,
  ]
  const english = texts()
  await setLang('ja')
  expect(texts()).toEqual(['本文エリアです。入力を始めると文字が入ります。', 'ここに入力してください'])
  editor.commands.setNode('heading', { level: 2 })
  expect(texts()[1]).toBe('見出し 2')
  editor.commands.setNode('paragraph')
  await setLang('en')
  expect(texts()).toEqual(english)
})

test('a new memo without a server gets one line, an old one none, and nobody can undo it', async () => {
  const memo = new Y.Doc()
  open({}, memo)
  await Promise.resolve()
  expect(textOf(memo)).toBe('<paragraph></paragraph>')
  ends.splice(0)[0]()
  open({}, memo)
  expect(textOf(memo)).toBe('<paragraph></paragraph>')
  expect(undoManagerOf(memo).canUndo()).toBe(false)
})

test("the host's offline text is put in once, however often the editor is built", async () => {
  const memo = new Y.Doc()
  const props = { editMode: 'offline', appendHtml: '<h2>Idea</h2><script>alert(1)</script><p>   </p>' }
  open(props, memo)
  await vi.waitFor(() => expect(useEditorStore.getState().initContentDone).toBe(true))
  ends.splice(0)[0]()
  const editor = open(props, memo)
  await Promise.resolve()
  expect(editor.getText({ blockSeparator: '|' })).toBe('Idea|')
  expect(undoManagerOf(memo).canUndo()).toBe(false)
})

test('blocks of blanks are emptied when the memo opens, unless it is read-only', async () => {
  const texts = ['   ', 'kept ', '\u00a0']
  const reader = open({ auth: 3 }, memoWith(...texts))
  await Promise.resolve()
  expect(reader.state.doc.childCount).toBe(3)
  expect(reader.state.doc.firstChild!.textContent).toBe('   ')
  const writer = open({}, memoWith(...texts))
  await vi.waitFor(() => expect(writer.getText({ blockSeparator: '|' })).toBe('|kept |'))
})

test('the state that the host gives is merged only into its own memo', () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  const memo = new Y.Doc()
  recordLocalId(memo, 'memo')
  const provider = { document: memo, disconnect: vi.fn() }
  useEditorStore.setState({ yDoc: memo, provider: provider as never })
  const stateBase64 = stateOf(memoWith('secret'))

  applyHostState(memo, { stateBase64, stateBase64SourceLocalId: 'other', docLocalId: 'memo' })
  applyHostState(memo, { stateBase64, docLocalId: 'other' })
  expect(provider.disconnect).toHaveBeenCalledTimes(2)
  expect(textOf(memo)).toBe('')

  applyHostState(memo, { stateBase64: '%%%', docLocalId: 'memo' })
  applyHostState(memo, { stateBase64: stateBase64.slice(0, 20), docLocalId: 'memo' })
  expect(host.emitted.filter(({ event }) => event === 'telemetry.report')).toHaveLength(2)
  expect(textOf(memo)).toBe('')

  applyHostState(memo, { stateBase64, stateBase64SourceLocalId: 'memo', docLocalId: 'memo' })
  expect(textOf(memo)).toBe('<paragraph>secret</paragraph>')
  expect(provider.disconnect).toHaveBeenCalledTimes(2)
})

test('files of the host go only into a memo that may be edited', () => {
  const image = BlockNode.create({
    name: 'image',
    group: 'block',
    atom: true,
    addAttributes: () => ({ src: {} }),
    renderHTML: () => ['img'],
  })
  const extensions = [...EditorExtensionKit(), image]
  const editor = createPageEditor({ element: document.body, extensions, content: '<p>one</p>' })
  const blocksAfter = () => {
    handleInsertMedia(editor, [{ url: 'a', fileName: 'a.png' }])
    return editor.state.doc.content.content.map(block => block.type.name)
  }
  useEditorStore.setState({ compatBlocked: true })
  expect(blocksAfter()).toEqual(['paragraph'])
  useEditorStore.setState({ compatBlocked: false })
  editor.setEditable(false)
  expect(blocksAfter()).toEqual(['paragraph'])
  editor.setEditable(true)
  expect(blocksAfter()).toEqual(['image', 'paragraph', 'paragraph'])
  editor.destroy()
})

test('the editor sees what is selected in a shadow root', () => {
  const shadow = document.body.appendChild(document.createElement('div')).attachShadow({ mode: 'open' })
  const { view, commands } = open({}, memoWith('one two'), shadow)
  view.focus()
  commands.setTextSelection({ from: 1, to: 4 })
  const { anchorNode, anchorOffset, focusOffset } = pageSelection(view)!
  expect(view.dom.contains(anchorNode)).toBe(true)
  expect([anchorOffset, focusOffset]).toEqual([0, 3])
})

test('one failing end stops no other, and the editor ends last', () => {
  const warned = vi.spyOn(console, 'warn').mockImplementation(() => {})
  const editor = open()
  const order: string[] = []
  vi.spyOn(host.container.bus!, 'off').mockImplementation(() => {
    order.push('bus')
    throw new Error('gone')
  })
  editor.on('destroy', () => order.push('editor'))
  ends.splice(0)[0]()
  expect([...new Set(order)]).toEqual(['bus', 'editor'])
  expect(warned).toHaveBeenCalledWith('[use-create-editor]', 'insertMedia', expect.any(Error))
})

test('while the host grants no writing, the focus stays out of the memo', () => {
  const editor = open({ auth: 2 })
  useEditorStore.setState({ editGranted: false })
  editor.view.focus()
  expect(editor.isFocused).toBe(false)
  useEditorStore.setState({ editGranted: true })
  editor.view.focus()
  expect(editor.isFocused).toBe(true)
})

test('the host hears of the focus once a touch on a card is over', async () => {
  const editor = open({ auth: 2 })
  const reports = () => host.emitted.filter(({ event }) => event === 'editor.active.change')
  await expect.poll(() => reports().length).toBeGreaterThan(0)
  host.emitted.length = 0
  vi.useFakeTimers()
  suppressFocusEffects(5000)
  editor.view.focus()
  vi.advanceTimersByTime(4000)
  expect(reports()).toEqual([])
  resumeFocusEffects(100)
  vi.advanceTimersByTime(300)
  expect(reports()).toMatchObject([{ payload: { active: true } }])
  vi.useRealTimers()
})
