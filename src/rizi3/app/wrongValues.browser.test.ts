import './features.ts'
import { type Editor, getSchema } from '@tiptap/core'
import { type EditorState, Plugin } from '@tiptap/pm/state'
import { afterEach, beforeAll, expect, onTestFinished, test, vi } from 'vitest'
import * as Y from 'yjs'
import { samples } from '../../../devhost/content/samples.ts'
import { isWriteBackBlocked } from '../collab/binding/newerContent.ts'
import { guardUnknownTypes } from '../collab/compat/guardUnknownTypes.ts'
import { contentAs, loadMarkdown } from '../editing/content/contentAs.ts'
import type { ContentNode } from '../editing/content/sample.ts'
import { EditorExtensionKit } from '../kits/documentKit.ts'
import { createInitialEditorState, useEditorStore } from '../shell/editorStore.ts'
import { openSharedMemo } from '../testing/testMemo.ts'
import { findOutlineHeadings } from '../tools/outline/outlineHeadings.ts'

const schema = getSchema(EditorExtensionKit())
const content = samples.flatMap(sample => sample.content)
const attributesOf = (name: string) => Object.keys(schema.nodes[name].spec.attrs ?? {})

const VALUES: Record<string, () => unknown> = {
  null: () => null,
  'a number': () => 42,
  'not a number': () => Number.NaN,
  'a huge negative number': () => -1e17,
  'an object': () => ({ type: 'doc' }),
  'a list': () => [null, 1, 'a'],
  'a Y.Map': () => new Y.Map([['type', 'doc']]),
  markup: () => '<img src=x onerror="alert(1)">"\'</div>',
  'a long text': () => 'long '.repeat(2000),
}

beforeAll(loadMarkdown)

afterEach(() => {
  vi.useRealTimers()
  vi.restoreAllMocks()
  document.body.replaceChildren()
})

/** The colours of code arrive late. An open editor that fails would do so again then, and end the whole run. */
const closeAfterTest = (editor: Editor) => onTestFinished(() => editor.destroy())

const holds = ({ type, content = [] }: ContentNode, name: string): boolean =>
  type === name || content.some(child => holds(child, name))

test.each(Object.keys(schema.nodes).filter(name => attributesOf(name).length))(
  'a memo whose %s has attributes of the wrong kind opens, keeps what is written, and is copied and exported',
  name => {
    vi.useFakeTimers()
    const errors = vi.spyOn(console, 'error')
    const block = content.find(each => holds(each, name))!
    for (const [kind, value] of Object.entries(VALUES)) {
      const { editors, copies, synchronise } = openSharedMemo(2)
      const [faulty, editor] = editors
      // A block for each attribute.
      const line = { type: 'paragraph' }
      const blocks = [line, ...attributesOf(name).map(() => block), line]
      faulty.commands.setContent({ type: 'doc', content: blocks } as never)
      vi.runOnlyPendingTimers()
      synchronise()
      const memo = copies[0].getXmlFragment('default')
      for (const [at, attribute] of attributesOf(name).entries()) {
        const isWanted = (type: unknown) => type instanceof Y.XmlElement && type.nodeName === name
        const [element] = [memo.get(at + 1) as Y.XmlElement].flatMap(top =>
          isWanted(top) ? [top] : [...top.createTreeWalker(isWanted)],
        )
        ;(element as Y.XmlElement).setAttribute(attribute, value() as string)
      }
      synchronise()
      expect(editor.state.doc.childCount, kind).toBe(blocks.length)

      const end = editor.state.doc.content.size - 1
      editor.chain().setTextSelection(end).insertContent('a word').run()
      vi.advanceTimersByTime(2000)
      expect(copies[1].getXmlFragment('default').toString(), kind).toContain('a word')
      editor.commands.selectAll()
      const { dom } = editor.view.serializeForClipboard(editor.state.selection.content())
      for (const output of [dom.innerHTML, editor.getHTML(), contentAs(editor, 'markdown')])
        expect(output, kind).toContain('a word')
      for (const each of editors) each.destroy()
      document.body.replaceChildren()
    }
    expect(errors).not.toHaveBeenCalled()
  },
)

test('a memo whose marks have values of the wrong kind opens, and keeps what is written', () => {
  vi.useFakeTimers()
  const errors = vi.spyOn(console, 'error')
  const { editors, copies, synchronise } = openSharedMemo(2)
  const [faulty, editor] = editors
  // Formatting can't hold Y types.
  const { 'a Y.Map': _, ...values } = VALUES
  const wrong = Object.entries(schema.marks).flatMap(([mark, { spec }]) =>
    Object.values(values).flatMap(value => [
      { [mark]: value() },
      ...Object.keys(spec.attrs ?? {}).map(attribute => ({ [mark]: { [attribute]: value() } })),
    ]),
  )
  faulty.destroy()
  const memo = copies[0].getXmlFragment('default')
  for (const marks of wrong) {
    const [line, text] = [new Y.XmlElement('paragraph'), new Y.XmlText()]
    memo.push([line])
    line.push([text])
    text.insert(0, 'marked', marks)
  }
  synchronise()
  editor.commands.focus('end')
  editor.commands.insertContent('a word')
  vi.advanceTimersByTime(2000)
  expect(editor.state.doc.textContent).toBe(`${'marked'.repeat(wrong.length)}a word`)
  expect(copies[1].getXmlFragment('default').toString()).toContain('a word')
  for (const output of [editor.getHTML(), contentAs(editor, 'markdown')]) expect(output).toContain('a word')
  expect(errors).not.toHaveBeenCalled()
})

const CHILDREN: Record<string, () => unknown> = {
  text: () => new Y.XmlText('loose'),
  'a Y.Map': () => new Y.Map([['a', 1]]),
  null: () => null,
  'a number': () => 42,
  'an element called "text"': () => new Y.XmlElement('text'),
  'a cell': () => new Y.XmlElement('tableCell'),
}

test.each(['doc', 'paragraph', 'blockquote', 'listItem', 'bulletList', 'tableCell', 'tableRow', 'column'])(
  'a memo in whose %s something stands that is no content there keeps all words, also what is written next',
  name => {
    vi.useFakeTimers()
    for (const [kind, child] of Object.entries(CHILDREN)) {
      const { editors, copies, synchronise } = openSharedMemo(2)
      const [faulty, editor] = editors
      const block = content.find(each => holds(each, name)) ?? { type: 'paragraph' }
      faulty.commands.setContent({ type: 'doc', content: [{ type: 'paragraph' }, block] } as never)
      vi.runOnlyPendingTimers()
      synchronise()
      const words = editor.state.doc.textContent
      const memo = copies[0].getXmlFragment('default')
      const isWanted = (type: unknown) => type instanceof Y.XmlElement && type.nodeName === name
      const [parent] = name === 'doc' ? [memo] : [...memo.createTreeWalker(isWanted)]
      faulty.destroy()
      editor.commands.focus('end')
      ;(parent as Y.XmlFragment).insert(0, [child() as Y.XmlText])
      synchronise()
      editor.chain().setTextSelection(1).insertContent('a word ').run()
      vi.advanceTimersByTime(2000)

      const loose = kind === 'text' ? 'loose' : ''
      expect(editor.state.doc.textContent.replace('loose', ''), kind).toBe(`a word ${words}`)
      if (name !== 'tableRow') expect(editor.state.doc.textContent, kind).toContain(loose)
      const shared = copies[1].getXmlFragment('default').toString()
      for (const word of ['a word', loose]) expect(shared, kind).toContain(word)
      editor.state.doc.check()
      editor.destroy()
      document.body.replaceChildren()
    }
  },
)

test.each(['doc', 'blockquote', 'tableCell', 'tableRow', 'bulletList', 'column'])(
  'the words of blocks that cannot stand in a %s get lines of their own',
  name => {
    const { editors, copies, synchronise } = openSharedMemo(2)
    const [faulty, editor] = editors
    const block = content.find(each => holds(each, name)) ?? { type: 'paragraph' }
    faulty.commands.setContent({ type: 'doc', content: [block] } as never)
    synchronise()
    faulty.destroy()
    const memo = copies[0].getXmlFragment('default')
    const isWanted = (type: unknown) => type instanceof Y.XmlElement && type.nodeName === name
    const [parent] = name === 'doc' ? [memo] : [...memo.createTreeWalker(isWanted)]
    const words = editor.state.doc.textContent
    const [item, text] = [new Y.XmlElement('taskItem'), new Y.XmlElement('text')]
    for (const [element, word] of [[item, 'one'] as const, [text, 'two'] as const]) {
      const line = new Y.XmlElement('paragraph')
      line.insert(0, [new Y.XmlText(word)])
      element.insert(0, [line])
    }
    ;(parent as Y.XmlFragment).insert(0, [item, text])
    synchronise()
    expect(editor.state.doc.textContent.replace('onetwo', '')).toBe(words)
    expect(copies[1].getXmlFragment('default').toString()).toMatch(/one<.*two</)
    editor.state.doc.check()
  },
)

test.each(['paragraph', 'heading', 'codeBlock'])('the words of a block within a %s join its own', name => {
  const { editors, copies, synchronise } = openSharedMemo(2, '<p>before</p>')
  const [faulty, editor] = editors
  faulty.destroy()
  const [line, inner] = [new Y.XmlElement(name), new Y.XmlElement('paragraph')]
  inner.insert(0, [new Y.XmlText('two ')])
  line.insert(0, [new Y.XmlText('one '), inner, new Y.XmlText('three')])
  copies[0].getXmlFragment('default').push([line])
  synchronise()
  editor.commands.focus('end')
  editor.commands.insertContent('!')
  synchronise()
  const blocks = editor.state.doc.content.content.map(({ type, textContent }) => [type.name, textContent])
  expect(blocks).toEqual([
    ['paragraph', 'before'],
    [name, 'one two three!'],
  ])
  expect(copies[0].getXmlFragment('default').toString()).toMatch(/one two three!<\/\w+>$/)
})

test('the host hears only of levels that headings have', () => {
  const { editors, copies } = openSharedMemo(1)
  const heading = new Y.XmlElement('heading')
  heading.setAttribute('level', 42 as never)
  heading.insert(0, [new Y.XmlText('Plan')])
  copies[0].getXmlFragment('default').push([heading])
  expect(findOutlineHeadings(editors[0].state.doc)).toMatchObject([{ text: 'Plan', level: 1 }])
})

test('what was no content, and has been removed again, stops nobody who comes back online', () => {
  const { editors, copies } = openSharedMemo(2, '<p>one</p><p>two</p>')
  const [, editor] = editors
  editor.commands.focus('end')
  // Servers keep what was deleted.
  const server = new Y.Doc({ gc: false })
  Y.applyUpdate(server, Y.encodeStateAsUpdate(copies[1]))
  const memo = server.getXmlFragment('default')
  memo.insert(0, [new Y.Map() as never])
  memo.delete(0, 1)
  memo.insert(0, [new Y.XmlElement('paragraph')])
  Y.applyUpdate(copies[1], Y.encodeStateAsUpdate(server))
  editor.commands.insertContent(' three')
  expect(editor.state.doc.textContent).toBe('onetwo three')
})

test.each([{ colspan: 150 }, { colspan: 150, rowspan: 900 }])(
  'a cell that spans %o fills no rows with cells',
  spans => {
    vi.useFakeTimers()
    const cells = '<td><p>a</p></td><td><p>b</p></td>'
    const { editors, copies, synchronise } = openSharedMemo(
      2,
      `<table>${`<tr>${cells}</tr>`.repeat(30)}</table>`,
    )
    const [faulty, editor] = editors
    faulty.destroy()
    const isCell = (type: unknown) => type instanceof Y.XmlElement && type.nodeName === 'tableCell'
    const [cell] = copies[0].getXmlFragment('default').createTreeWalker(isCell)
    for (const [name, value] of Object.entries(spans))
      (cell as Y.XmlElement).setAttribute(name, value as never)
    synchronise()
    vi.advanceTimersByTime(5000)
    const rows = editor.state.doc.firstChild!.content.content
    expect(Math.max(...rows.map(({ childCount }) => childCount))).toBeLessThan(5)
    expect(editor.state.doc.textContent).toBe('ab'.repeat(30))
  },
)

test('a memo that cannot be drawn takes no text and stays as it is', () => {
  const { editors, copies, synchronise } = openSharedMemo(2, '<p>one</p>')
  const [faulty, editor] = editors
  faulty.destroy()
  onTestFinished(guardUnknownTypes({ editor, yDoc: copies[1] }))
  copies[0].transact(() => {
    let parent = copies[0].getXmlFragment('default')
    for (let depth = 0; depth < 2500; depth++) {
      const quote = new Y.XmlElement('blockquote')
      parent.insert(0, [quote])
      parent = quote
    }
  })
  const written = Y.encodeStateVector(copies[0])
  synchronise()
  editor.commands.insertContent('lost')
  expect(editor.state.doc.textContent).not.toContain('lost')
  expect(editor.isEditable).toBe(false)
  expect(Y.encodeStateVector(copies[1])).toEqual(written)
})

test.each<[string, (editor: Editor, yDoc: Y.Doc) => void, string]>([
  [
    'written',
    (_editor, yDoc) => {
      const [words] = yDoc.getXmlFragment('default').createTreeWalker(type => type instanceof Y.XmlText)
      vi.spyOn(words as Y.XmlText, 'insert').mockImplementation(() => {
        throw new RangeError('Maximum call stack size exceeded')
      })
    },
    'one lost',
  ],
  [
    'drawn',
    editor => {
      const decorations = ({ doc }: EditorState) => {
        if (doc.textContent.includes('lost')) throw new RangeError('Maximum call stack size exceeded')
        return null
      }
      editor.registerPlugin(new Plugin({ props: { decorations } }))
    },
    'one',
  ],
])('after a change of its user that cannot be %s, a memo takes no more text', (_what, fail, shown) => {
  useEditorStore.setState(createInitialEditorState())
  const { editors, copies } = openSharedMemo(1, '<p>one</p>')
  const [editor] = editors
  closeAfterTest(editor)
  onTestFinished(guardUnknownTypes({ editor, yDoc: copies[0] }))
  vi.spyOn(console, 'error').mockReturnValue()
  vi.spyOn(window, 'reportError').mockReturnValue()
  fail(editor, copies[0])
  editor.commands.focus('end')
  editor.commands.insertContent(' lost')
  editor.commands.insertContent(' more')
  expect([editor.state.doc.textContent, editor.view.dom.textContent]).toEqual([shown, shown])
  expect(editor.view.dom.contentEditable).toBe('false')
  expect(useEditorStore.getState().compatBlocked).toBe(true)
})

test.each<[string, (editor: Editor, fail: () => never) => void]>([
  ['a listener', (editor, fail) => editor.on('transaction', fail)],
  [
    'the view of a plugin',
    (editor, fail) => editor.registerPlugin(new Plugin({ view: () => ({ update: fail }) })),
  ],
  [
    'each first drawing',
    (editor, fail) => {
      const drawn = new Set(['one'])
      const decorations = ({ doc }: EditorState) => {
        if (drawn.has(doc.textContent)) return null
        drawn.add(doc.textContent)
        return fail()
      }
      editor.registerPlugin(new Plugin({ props: { decorations } }))
    },
  ],
])('a memo takes text and shows what colleagues write although %s fails', (_what, listen) => {
  const { editors, copies, synchronise } = openSharedMemo(2, '<p>one</p>')
  const [editor, colleague] = editors
  closeAfterTest(editor)
  const reported = vi.spyOn(window, 'reportError').mockReturnValue()
  listen(editor, () => {
    throw new Error('This is no reason to stop.')
  })
  const changes: [() => void, string][] = [
    [() => editor.commands.insertContentAt(4, ' two'), 'one two'],
    [() => colleague.commands.insertContentAt(8, ' three'), 'one two three'],
    [() => editor.commands.undo(), 'one three'],
    [() => editor.commands.insertContentAt(1, 'zero '), 'zero one three'],
  ]
  for (const [change, text] of changes) {
    change()
    synchronise()
    expect(editors.map(({ view }) => view.dom.textContent)).toEqual([text, text])
  }
  expect(reported).toHaveBeenCalledTimes(changes.length)
  expect(isWriteBackBlocked(copies[0])).toBe(false)
})
