import { Extension, getSchema } from '@tiptap/core'
import { type EditorState, TextSelection, type Transaction } from '@tiptap/pm/state'
import StarterKit from '@tiptap/starter-kit'
import { prosemirrorToYXmlFragment, redo, undo } from '@tiptap/y-tiptap'
import fc from 'fast-check'
import { expect, test } from 'vitest'
import * as Y from 'yjs'
import { randomRuns } from '../../../common/testing/randomRuns.ts'
import { createHeadlessEditor } from '../../testing/headlessEditor.ts'
import { moveBlock, positionsInLines } from '../../testing/randomEdits.ts'
import { bindingPlugins } from './sharedDocumentBinding.ts'
import { undoManagerOf } from './undoManager.ts'

const ids = Extension.create({
  addGlobalAttributes: () => [{ types: ['paragraph', 'heading'], attributes: { id: { default: null } } }],
})
const schema = getSchema([StarterKit, ids])
const memo = schema.node(
  'doc',
  null,
  ['abcdef', 'ghijkl', 'mnopqr'].map(text => schema.node('paragraph', { id: text }, schema.text(text))),
)

/** What is done to the selection. */
const EDITS = {
  type: ({ tr }) => tr.insertText('x'),
  delete: ({ tr }) => tr.deleteSelection(),
  convert({ tr, selection: { $from } }) {
    const type = $from.parent.type.name === 'heading' ? 'paragraph' : 'heading'
    return tr.setNodeMarkup($from.before(), schema.nodes[type], $from.parent.attrs)
  },
  join: ({ tr, selection: { $from } }) => ($from.index(0) ? tr.join($from.before()) : tr),
  move: state => moveBlock(state, state.selection.from, 0),
} satisfies Record<string, (state: EditorState) => Transaction>

function open() {
  const yDoc = new Y.Doc()
  prosemirrorToYXmlFragment(memo, yDoc.getXmlFragment('default'))
  const editor = createHeadlessEditor(schema, bindingPlugins(yDoc, schema))
  const history = undoManagerOf(yDoc)
  history.captureTimeout = Infinity
  const select = (from: number, to = from) =>
    editor.dispatch(editor.state.tr.setSelection(TextSelection.create(editor.state.doc, from, to)))
  return { yDoc, editor, history, select }
}

test('undo takes back a word and a converted line of one step, after what follows the word was deleted and restored', () => {
  const { editor, history, select } = open()
  select(3)
  editor.dispatch(EDITS.type(editor.state))
  select(12)
  editor.dispatch(EDITS.convert(editor.state))
  history.stopCapturing()
  select(4, 6)
  editor.dispatch(EDITS.delete(editor.state))
  undo(editor.state)
  undo(editor.state)
  expect(editor.state.doc.toString()).toBe(memo.toString())
})

test('undo goes on where a colleague has deleted a line that it had brought back', () => {
  const { yDoc, editor, history, select } = open()
  const edit = (what: keyof typeof EDITS) => {
    editor.dispatch(EDITS[what](editor.state))
    history.stopCapturing()
  }
  select(2, 4)
  edit('delete')
  edit('convert')
  undo(editor.state)
  edit('type')
  undo(editor.state)
  edit('type')
  const colleague = new Y.Doc()
  Y.applyUpdate(colleague, Y.encodeStateAsUpdate(yDoc))
  colleague.getXmlFragment('default').delete(0)
  Y.applyUpdate(yDoc, Y.encodeStateAsUpdate(colleague))
  while (history.undoStack.length) undo(editor.state)
  expect(editor.state.doc.textContent).toBe('ghijklmnopqr')
})

test('a word is one undo step, though a colleague makes new lines meanwhile', () => {
  const { yDoc, editor, history, select } = open()
  select(3)
  for (const id of ['new', 'newer']) {
    editor.dispatch(EDITS.type(editor.state))
    const colleague = new Y.Doc()
    Y.applyUpdate(colleague, Y.encodeStateAsUpdate(yDoc))
    const line = new Y.XmlElement('paragraph')
    line.setAttribute('id', id)
    colleague.getXmlFragment('default').push([line])
    Y.applyUpdate(yDoc, Y.encodeStateAsUpdate(colleague))
    // As when the colleague's caret is drawn there.
    editor.dispatch(editor.state.tr)
  }
  expect(history.undoStack).toHaveLength(1)
})

const edit = fc.record({
  what: fc.constantFrom('undo', 'undo', 'undo', 'redo', 'type', 'delete', 'delete', ...Object.keys(EDITS)),
  from: fc.noBias(fc.nat(999)),
  length: fc.noBias(fc.nat(9)),
  isNewStep: fc.boolean(),
})

test('each undo brings back what stood there, whatever has been undone and redone before', () => {
  const rounds = fc.property(fc.array(edit, { maxLength: 25, size: 'max' }), edits => {
    const { editor, history } = open()
    const before = new Map<unknown, string>()
    const undoOne = () => {
      const step = history.undoStack.at(-1)
      undo(editor.state)
      if (step) expect(editor.state.doc.toString()).toBe(before.get(step))
    }
    for (const { what, from, length, isNewStep } of edits) {
      const text = editor.state.doc.toString()
      const last = history.undoStack.at(-1)
      if (isNewStep || what === 'redo') history.stopCapturing()
      if (what === 'undo') undoOne()
      else if (what === 'redo') redo(editor.state)
      else {
        const { doc, tr } = editor.state
        const places = positionsInLines(doc)
        const at = from % places.length
        const [anchor, head] = [at, Math.min(at + length, places.length - 1)].map(place => places[place])
        editor.dispatch(tr.setSelection(TextSelection.create(doc, anchor, head)))
        editor.dispatch(EDITS[what as keyof typeof EDITS](editor.state))
      }
      const step = history.undoStack.at(-1)
      if (what !== 'undo' && step !== last) before.set(step, text)
    }
    while (history.undoStack.length) undoOne()
    editor.destroy()
  })
  fc.assert(rounds, randomRuns(100))
})
