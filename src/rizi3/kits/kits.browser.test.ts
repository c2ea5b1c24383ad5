import '../app/features.ts'
import { Editor, type Extensions, getSchema } from '@tiptap/core'
import { afterEach, expect, test, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import { useEditorStore } from '../shell/editorStore.ts'
import { CommentExtensionKit } from './commentKit.ts'
import { DisplayExtensionKit } from './displayKit.ts'
import { EditorExtensionKit } from './documentKit.ts'
import { MeetingNoteExtensionKit } from './meetingNoteKit.ts'
import { setSubmitShortcutHandler } from './submitShortcut.ts'

const editors: Editor[] = []

afterEach(() => {
  for (const editor of editors.splice(0)) editor.destroy()
  useEditorStore.setState({ editGranted: true })
  vi.restoreAllMocks()
})

function open(extensions: Extensions, content = ''): Editor {
  const editor = new Editor({ element: document.body, extensions, content })
  editors.push(editor)
  editor.commands.setTextSelection(editor.state.doc.content.size)
  // Not `commands.focus`, which waits for the next frame: the first key may come before.
  editor.view.focus()
  return editor
}

const invitation = ({ view }: Editor) =>
  view.dom.querySelector('[data-placeholder]')?.getAttribute('data-placeholder')

test('what a memo can hold can be displayed, with every detail', () => {
  const displayed = getSchema(DisplayExtensionKit())
  const { nodes, marks } = getSchema(EditorExtensionKit())
  for (const { name, spec } of [...Object.values(nodes), ...Object.values(marks)]) {
    const { attrs = {} } = (displayed.nodes[name] ?? displayed.marks[name]).spec
    // Its id names a block for edits only.
    const details = Object.keys(spec.attrs ?? {}).filter(attribute => attribute !== 'id')
    expect(Object.keys(attrs), name).toEqual(expect.arrayContaining(details))
  }
})

test.each([
  ['a memo', EditorExtensionKit, 'Write something down', 'Heading 2', 'Heading 2'],
  ['meeting notes', MeetingNoteExtensionKit, 'Write something down', 'Heading 2', undefined],
  ['a comment', CommentExtensionKit, 'Add a comment…', undefined, undefined],
])('an empty line in %s says what it is for', (_name, kit, inEmpty, inHeading, inQuote) => {
  expect(invitation(open(kit()))).toBe(inEmpty)
  expect(invitation(open(kit(), '<p>one</p><h2></h2>'))).toBe(inHeading)
  expect(invitation(open(kit(), '<p>one</p><blockquote><h2></h2></blockquote>'))).toBe(inQuote)
})

test('a table pasted into meeting notes becomes a line for each row', () => {
  const notes = open(MeetingNoteExtensionKit())
  const cells = '<tr><td>Mei</td><td><b>5</b></td></tr><tr><td><p>Anna</p></td><td><p>7</p></td></tr>'
  notes.view.pasteHTML(`<table><tbody>${cells}</tbody></table>`)
  expect(notes.getHTML()).toMatch(/^<p>Mei \| <strong>5<\/strong><\/p><p>Anna \| 7<\/p>/)
})

test('meeting notes invite readers too, and take no keyboard before the host grants writing', () => {
  vi.spyOn(navigator, 'userAgent', 'get').mockReturnValue('Mozilla (Linux; Android 14) Orvik/3')
  const isEditGranted = () => useEditorStore.getState().editGranted
  const notes = open(MeetingNoteExtensionKit({ placeholder: () => 'Notes', isEditGranted }))
  const isWritable = () => notes.view.dom.contentEditable
  expect(isWritable()).toBe('true')
  useEditorStore.setState({ editGranted: false })
  expect(isWritable()).toBe('false')
  useEditorStore.setState({ editGranted: true })
  expect(isWritable()).toBe('true')
  notes.setEditable(false)
  expect(invitation(notes)).toBe('Notes')
})

test('only who may write can focus and tick a task', async () => {
  const memo = open(
    EditorExtensionKit(),
    '<ul data-type="taskList"><li data-type="taskItem"><p>one</p></li></ul>',
  )
  const box = memo.view.dom.querySelector('input')!
  memo.setEditable(false)
  box.focus()
  expect(document.activeElement).not.toBe(box)
  box.click()
  expect(box.checked).toBe(false)
  memo.setEditable(true)
  box.click()
  expect(memo.state.doc.firstChild?.firstChild?.attrs.checked).toBe(true)
})

test('keys for what notes cannot hold do nothing there', async () => {
  const notes = open(MeetingNoteExtensionKit(), '<p>one</p>')
  await userEvent.keyboard('{ControlOrMeta>}{Alt>}t8{/Alt}{/ControlOrMeta}!')
  expect(notes.getHTML()).toBe('<p>one!</p>')
})

test('a comment takes so many characters, and one that is longer already loses none', async () => {
  const comment = open(CommentExtensionKit({ charLimit: 5 }), '<p>four</p>')
  await userEvent.keyboard('56')
  expect(comment.getText()).toBe('four5')
  const longer = open(CommentExtensionKit({ charLimit: 5 }), '<p>longer</p>')
  await userEvent.keyboard('!')
  expect(longer.getText()).toBe('longer')
  await userEvent.keyboard('{Backspace}')
  expect(longer.getText()).toBe('longe')
})

test('Mod-Enter sends a comment the way its owner said last', async () => {
  const comment = open(CommentExtensionKit(), '<p>done</p>')
  const [first, second] = [vi.fn(), vi.fn()]
  const send = () => userEvent.keyboard('{ControlOrMeta>}{Enter}{/ControlOrMeta}')
  setSubmitShortcutHandler(comment, first)
  setSubmitShortcutHandler(comment, second)
  await send()
  expect([first, second].map(submit => submit.mock.calls.length)).toEqual([0, 1])
  expect(comment.getHTML()).toBe('<p>done</p>')
  setSubmitShortcutHandler(comment, null)
  await send()
  expect(second).toHaveBeenCalledTimes(1)
})

test('a comment takes whole texts up to its limit, and says so when one is left out', async () => {
  const comment = open(CommentExtensionKit({ charLimit: 10 }), '<p>12345</p>')
  comment.view.pasteText('678901')
  expect(comment.getText()).toBe('12345')
  const toasts = () =>
    [...document.querySelectorAll('.richkit-toast')].filter(toast => / 10 characters/.test(toast.textContent))
  await expect.poll(toasts).toHaveLength(1)
  comment.view.pasteText('67890')
  await userEvent.keyboard('1')
  expect(comment.getText()).toBe('1234567890')
  expect(toasts()).toHaveLength(1)
})
