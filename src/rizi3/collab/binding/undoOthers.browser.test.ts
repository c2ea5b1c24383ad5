import type { Editor } from '@tiptap/core'
import { Selection } from '@tiptap/pm/state'
import { TableMap } from '@tiptap/pm/tables'
import fc from 'fast-check'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { randomRuns } from '../../../common/testing/randomRuns.ts'
import { type ActionName, runAction } from '../../editing/actions.ts'
import { ensureBlockIds } from '../../editing/blockIds.ts'
import { findBlock } from '../../editing/yjs/relativePositions.ts'
import { moveLineTo } from '../../tables/operations/moveLines.ts'
import { isUneven, resolveTable } from '../../tables/operations/resolveTable.ts'
import { cellSelectionFromCoords } from '../../tables/operations/selectCells.ts'
import { drawTable } from '../../testing/drawTable.ts'
import { openSharedMemo } from '../../testing/testMemo.ts'
import { undoManagerOf } from './undoManager.ts'

beforeEach(() => void vi.useFakeTimers({ toFake: ['Date'] }))
afterEach(() => {
  document.body.replaceChildren()
  vi.useRealTimers()
})

const PLAIN = '<p>one</p><p>two</p>'
const TABLE = '<table><tr><td>a</td><td>b</td></tr></table>'

function putCaretBehind(memo: Editor, word: string) {
  memo.state.doc.descendants((node, position) => {
    if (node.text?.includes(word))
      memo.commands.setTextSelection(position + node.text.indexOf(word) + word.length)
  })
}

function putCaretBefore(memo: Editor, word: string) {
  putCaretBehind(memo, word)
  memo.commands.setTextSelection(memo.state.selection.from - word.length)
}

/** Two people who hear of each other after every act. Each act is an undo step, or goes on with the last one. */
function openForTurns(content: string) {
  const { editors, copies, synchronise, exchange, showCarets } = openSharedMemo(2, content)
  function act(person: number, change: (memo: Editor) => unknown, isNewStep = true) {
    if (isNewStep) undoManagerOf(copies[person]).stopCapturing()
    change(editors[person])
    synchronise()
    // Nothing is on its way any more.
    vi.advanceTimersByTime(60_000)
  }
  act(0, ensureBlockIds)
  return { editors, copies, exchange, showCarets, act }
}

test.each<[what: string, content: string, change: (anna: Editor) => unknown, result: string]>([
  [
    'a new item of a list',
    '<ul><li><p>one</p></li></ul>',
    anna => anna.commands.splitListItem('listItem'),
    'bulletList(listItem(paragraph("one")), listItem(paragraph("MEI")))',
  ],
  [
    'a new task',
    '<ul data-type="taskList"><li data-type="taskItem"><p>one</p></li></ul>',
    anna => anna.commands.splitListItem('taskItem'),
    'taskList(taskItem(paragraph("one")), taskItem(paragraph("MEI")))',
  ],
  [
    'a new paragraph',
    PLAIN,
    anna => anna.commands.splitBlock(),
    'paragraph("one"), paragraph("MEI"), paragraph("two")',
  ],
  [
    'a new quote, of which it takes back the rest',
    PLAIN,
    anna => anna.commands.insertContent('<blockquote><p>new</p><p>words</p></blockquote>'),
    'paragraph("one"), blockquote(paragraph("MEI")), paragraph("two")',
  ],
  [
    'a line that became a heading',
    PLAIN,
    anna => runAction(anna, 'heading1'),
    'paragraph("oneMEI"), paragraph("two")',
  ],
  [
    'a line that became a list',
    PLAIN,
    anna => runAction(anna, 'bulletList'),
    'paragraph("oneMEI"), paragraph("two")',
  ],
  [
    'a moved quote, with the rest of it',
    '<blockquote><p>quote</p><p></p></blockquote><p>one</p>',
    anna => {
      const { tr, doc } = anna.state
      const quote = doc.firstChild!
      tr.delete(0, quote.nodeSize).insert(tr.doc.content.size, quote)
      anna.view.dispatch(tr.setSelection(Selection.atEnd(tr.doc)))
    },
    'blockquote(paragraph("quote"), paragraph("MEI")), paragraph("one")',
  ],
])('undo leaves what a colleague has written in %s', (_what, content, change, result) => {
  const { editors, act } = openForTurns(content)
  const [anna, mei] = editors
  putCaretBehind(anna, 'one')
  act(0, change)
  act(1, () => {
    mei.commands.setTextSelection(anna.state.selection.from)
    mei.commands.insertContent('MEI')
  })
  act(0, () => anna.commands.undo())
  expect(mei.state.doc.toString()).toBe(`doc(${result})`)
  expect(anna.getJSON()).toEqual(mei.getJSON())
})

test.each<[block: string, html: string, attributes: Record<string, unknown>]>([
  ['code block', '<pre data-id="c"><code>code</code></pre>', { language: 'python' }],
  ['heading', '<h1 data-id="c">title</h1>', { textAlign: 'center' }],
  ['picture', '<div class="node-image"><img src="/a.svg" data-id="c"></div>', { desc: 'caption' }],
])(
  'undoing and redoing the move of a %s keeps what a colleague has set on it since',
  (_block, html, attributes) => {
    const { editors, act } = openForTurns(`<p data-id="a">one</p><p data-id="b">two</p>${html}`)
    const [anna, mei] = editors
    const moved = () => findBlock(mei.state.doc, 'c')!
    const { position } = moved()
    act(0, () => {
      const { tr, doc } = anna.state
      const block = doc.nodeAt(position)!
      anna.view.dispatch(tr.delete(position, position + block.nodeSize).insert(0, block))
    })
    const [[name, value]] = Object.entries(attributes)
    act(1, () => mei.view.dispatch(mei.state.tr.setNodeAttribute(moved().position, name, value)))
    act(0, () => anna.commands.undo())
    expect(moved()).toMatchObject({ position, node: { attrs: attributes } })
    act(0, () => anna.commands.redo())
    expect(moved().position).toBeLessThan(position)
    expect(moved().node.attrs).toMatchObject(attributes)
  },
)

test('undo separates joined lines again, of which one has made a heading, and a colleague has written on in it', () => {
  const { editors, act } = openForTurns(PLAIN)
  const [anna, mei] = editors
  putCaretBefore(anna, 'two')
  act(0, () => anna.commands.joinBackward())
  act(0, () => runAction(anna, 'heading1'))
  putCaretBehind(mei, 'onetwo')
  act(1, () => mei.commands.insertContent('MEI'))
  act(0, () => anna.commands.undo())
  expect(mei.state.doc.toString()).toBe('doc(paragraph("onetwoMEI"))')
  act(0, () => anna.commands.undo())
  expect(mei.state.doc.textContent.match(/one|two|MEI/g)!.sort()).toEqual(['MEI', 'one', 'two'])
})

test('undo leaves lines joined when a colleague has written on there, so that her sentence stays in one piece', () => {
  const { editors, act } = openForTurns(PLAIN)
  const [anna, mei] = editors
  putCaretBefore(anna, 'two')
  act(0, () => anna.commands.joinBackward())
  putCaretBehind(anna, 'onetwo')
  act(0, () => anna.commands.insertContent('ANNA'))
  putCaretBehind(mei, 'ANNA')
  act(1, () => mei.commands.insertContent('MEI'))
  act(0, () => anna.commands.undo())
  act(0, () => anna.commands.undo())
  expect(editors.map(({ state }) => state.doc.toString())).toEqual(
    Array(2).fill('doc(paragraph("onetwoMEI"))'),
  )
})

test.each(['## ', '- ', '> '])(
  'undoing what "%s" makes of a line keeps what a colleague is writing in it',
  signs => {
    const { editors, copies, exchange, act } = openForTurns(PLAIN)
    const [anna, mei] = editors
    act(0, () => anna.commands.setTextSelection(1))
    putCaretBehind(mei, 'one')
    const write = () => mei.view.dispatch(mei.state.tr.insertText('x'))
    for (const sign of signs) {
      const { view, state } = anna
      const { from } = state.selection
      const insert = () => state.tr.insertText(sign, from)
      if (!view.someProp('handleTextInput', type => type(view, from, from, sign, insert)))
        view.dispatch(insert())
      write()
    }
    expect(anna.state.doc.firstChild!.type.name).not.toBe('paragraph')
    exchange(copies[0])
    for (const change of [write, () => anna.commands.undo(), write]) {
      change()
      exchange(copies[0])
      exchange(copies[1])
    }
    act(0, write)
    const [line] = anna.state.doc.children
    expect(line.type.name).toBe('paragraph')
    expect(line.textContent).toContain(`one${'x'.repeat(signs.length + 3)}`)
  },
)

test.each<[what: string, line: string, change: (anna: Editor) => unknown]>([
  ['a new mention', 'cake', anna => anna.commands.insertMention({ id: 'zeng', label: 'Zeng' })],
  [
    'a mention in place of what was typed',
    '@zcake',
    anna => anna.commands.insertContentAt({ from: 1, to: 3 }, { type: 'mention', attrs: { id: 'zeng' } }),
  ],
  [
    'a formula in place of all that was typed',
    '$x$',
    anna =>
      anna.commands.insertContentAt({ from: 1, to: 4 }, [
        { type: 'katex', attrs: { text: 'x' } },
        { type: 'text', text: ' ' },
      ]),
  ],
  ['a deleted line break', '<br>cake', anna => anna.commands.deleteRange({ from: 1, to: 2 })],
])(
  'undo and redo of %s at the start of a line leave what a colleague has written in it since',
  (_what, line, change) => {
    const { editors, act } = openForTurns(`<p>${line}</p>`)
    const [anna, mei] = editors
    anna.commands.setTextSelection(1)
    const before = anna.state.doc.toString()
    act(0, change)
    act(1, () => mei.commands.insertContentAt(mei.state.doc.content.size - 1, 'MEI'))
    const after = anna.state.doc.toString()
    act(0, () => anna.commands.undo())
    expect(mei.state.doc.toString()).toBe(before.replace('")', 'MEI")'))
    act(0, () => anna.commands.redo())
    expect(mei.state.doc.toString()).toBe(after)
  },
)

test('undo leaves a new mind map that a colleague has filled', () => {
  const { editors, act } = openForTurns(PLAIN)
  const [anna, mei] = editors
  const mindMap = () => anna.state.doc.children.findIndex(({ type }) => type.name === 'mindMap')
  act(0, () => runAction(anna, 'mindMap'))
  act(1, () => {
    const position = mei.state.doc.children
      .slice(0, mindMap())
      .reduce((sum, { nodeSize }) => sum + nodeSize, 0)
    mei.view.dispatch(mei.state.tr.setNodeAttribute(position, 'nodeCount', 2))
  })
  act(0, () => anna.commands.undo())
  expect(mei.state.doc.child(mindMap()).attrs).toMatchObject({ nodeCount: 2, data: expect.anything() })
})

test('undo leaves a row in which a colleague has written whole, goes no further, and keeps all values in their columns', async () => {
  const { editors, act } = openForTurns(TABLE)
  const [anna, mei] = editors
  const cells = () =>
    mei.state.doc.firstChild!.children.map(row => row.children.map(cell => cell.textContent))
  putCaretBehind(anna, 'a')
  act(0, () => anna.commands.addColumnAfter())
  act(0, () => anna.commands.addRowAfter())
  act(1, () => mei.commands.insertContentAt(mei.state.doc.content.size - 4, 'MEI'))
  act(0, () => anna.commands.undo())
  expect(cells()).toEqual([
    ['a', '', 'b'],
    ['', '', 'MEI'],
  ])
  act(0, () => anna.commands.undo())
  await expect
    .poll(() => {
      act(0, () => {})
      return cells()
    })
    .toEqual([
      ['a', 'b'],
      ['', 'MEI'],
    ])
})

test('undo leaves a moved row in its new place when a colleague has written in an empty cell of it', () => {
  const { editors, act } = openForTurns('<p></p>')
  const [anna, mei] = editors
  act(0, () => anna.commands.insertTable({ rows: 3, cols: 2, withHeaderRow: false }))
  for (const [row, text] of ['a', 'b', 'c'].entries())
    act(0, () => {
      const { start, map } = resolveTable(anna, 0)!
      anna.commands.insertContentAt(start + map.map[row * 2] + 2, text)
    })
  act(0, () => moveLineTo(anna, 0, 'row', 0, 2))
  act(1, () => {
    const { start, map } = resolveTable(mei, 0)!
    mei.commands.insertContentAt(start + map.map[5] + 2, 'MEI')
  })
  act(0, () => anna.commands.undo())
  expect(mei.state.doc.firstChild!.children.map(row => row.textContent)).toEqual(['b', 'c', 'aMEI'])
})

test('undo brings back cleared cells, also those that a colleague has left beside moved ones', () => {
  const { editors, copies, synchronise, exchange } = openSharedMemo(
    2,
    '<table><tr><td>a</td><td>b</td></tr><tr><td>c</td><td>d</td></tr></table>',
  )
  const [anna, mei] = editors
  ensureBlockIds(anna)
  synchronise()
  undoManagerOf(copies[0]).stopCapturing()
  const ends = [0, 1].map(at => ({ row: at, column: at }))
  anna.view.dispatch(cellSelectionFromCoords(anna, 0, ends, 'transaction')!)
  anna.commands.deleteSelection()
  moveLineTo(mei, 0, 'column', 0, 1)
  exchange(copies[1])
  synchronise()
  anna.commands.undo()
  synchronise()
  expect(editors.map(({ state }) => drawTable(state.doc))).toEqual(['ba/dc', 'ba/dc'])
})

test('undo leaves the letters of a colleague that Yjs has merged with one’s own', () => {
  const { editors, act } = openForTurns('<p></p>')
  const [anna, mei] = editors
  act(0, () => anna.commands.insertContentAt(1, 'a'))
  act(1, () => mei.commands.insertContentAt(2, 'b'))
  act(0, () => runAction(anna, 'heading1'))
  act(0, () => anna.commands.undo())
  act(0, () => anna.commands.undo())
  expect(mei.getText()).toBe('b')
})

test.each<[string, (mei: Editor) => void]>([
  ['Backspace', mei => putCaretBefore(mei, 'twos')],
  ['Delete', mei => putCaretBehind(mei, 'ones')],
])(
  'undo takes back one’s own letter when a colleague has joined the next line, which ends in the same one, by %s',
  (key, putCaret) => {
    const { editors, act } = openForTurns('<p>one</p><p>twos</p>')
    const [anna, mei] = editors
    act(0, () => {
      putCaretBehind(anna, 'one')
      anna.view.dispatch(anna.state.tr.insertText('s'))
    })
    act(1, () => {
      putCaret(mei)
      mei.commands.keyboardShortcut(key)
    })
    act(0, () => anna.commands.undo())
    expect(editors.map(({ state }) => state.doc.textContent)).toEqual(['onetwos', 'onetwos'])
  },
)

test('undo leaves what a colleague has written behind a line’s end while one has split that line twice', () => {
  const { editors, act } = openForTurns('<p>onetwo</p>')
  const [anna, mei] = editors
  putCaretBehind(anna, 'one')
  act(0, () => anna.commands.splitBlock())
  act(0, () => anna.commands.insertContent('new'), false)
  putCaretBehind(mei, 'two')
  act(1, () => mei.commands.insertContent('MEI'))
  act(0, () => anna.commands.insertContent('er'), false)
  act(0, () => anna.commands.splitBlock(), false)
  act(0, () => anna.commands.undo())
  expect(mei.state.doc.textContent).toContain('twoMEI')
})

test('undo leaves text that Yjs can’t restore in its old line, which a colleague has made a list', () => {
  const { editors, act } = openForTurns(PLAIN)
  const [anna, mei] = editors
  putCaretBehind(anna, 'o')
  act(0, () => anna.commands.splitBlock())
  putCaretBehind(mei, 'o')
  act(1, () => runAction(mei, 'bulletList'))
  act(0, () => anna.commands.undo())
  expect(mei.state.doc.textContent).toBe('onetwo')
})

test('undo leaves a heading single of which a colleague has made a quote since', () => {
  const { editors, act } = openForTurns(PLAIN)
  const [anna, mei] = editors
  putCaretBehind(anna, 'one')
  act(0, () => runAction(anna, 'heading1'))
  putCaretBehind(mei, 'one')
  act(1, () => runAction(mei, 'blockquote'))
  act(0, () => anna.commands.undo())
  expect(mei.state.doc.toString()).toBe('doc(blockquote(heading("one")), paragraph("two"))')
})

test('undo turns a line back in its place when a colleague has turned the one below it since', () => {
  const { editors, act } = openForTurns(PLAIN)
  const [anna, mei] = editors
  putCaretBehind(anna, 'one')
  act(0, () => runAction(anna, 'heading1'))
  putCaretBehind(mei, 'two')
  act(1, () => runAction(mei, 'blockquote'))
  act(0, () => anna.commands.undo())
  expect(mei.state.doc.toString()).toBe('doc(paragraph("one"), blockquote(paragraph("two")))')
})

test('undo keeps a line whose old list a colleague has moved since', () => {
  const { editors, act } = openForTurns('<ul><li><p>one</p></li><li><p>two</p></li></ul>')
  const [anna, mei] = editors
  putCaretBehind(mei, 'one')
  act(1, () => runAction(mei, 'blockquote'))
  putCaretBehind(anna, 'one')
  act(0, () => runAction(anna, 'heading1'))
  putCaretBehind(mei, 'two')
  act(1, () => runAction(mei, 'blockquote'))
  act(0, () => anna.commands.undo())
  expect(mei.state.doc.textContent).toBe('onetwo')
})

test('a line that two people have deleted at the same moment comes back once when both undo', () => {
  const { editors, synchronise } = openSharedMemo(2, '<p>one</p><p>two</p>')
  synchronise()
  ensureBlockIds(editors[0])
  synchronise()
  for (const editor of editors) editor.commands.deleteRange({ from: 5, to: 10 })
  synchronise()
  expect(editors[0].state.doc.textContent).toBe('one')
  for (const editor of editors) {
    editor.commands.undo()
    synchronise()
    expect(editors[1].state.doc.toString()).toBe('doc(paragraph("one"), paragraph("two"))')
  }
})

const ACTIONS: ActionName[] = [
  'heading1',
  'heading2',
  'bulletList',
  'orderedList',
  'taskList',
  'blockquote',
  'codeBlock',
  'text',
  'divider',
  'column',
]

const CHANGES: Record<string, (memo: Editor) => unknown> = {
  enter: memo => memo.commands.enter(),
  join: memo => memo.chain().setTextSelection(memo.state.selection.$from.start()).joinBackward().run(),
  paste: memo => memo.view.pasteHTML('<p>p</p><h2>q</h2><ul><li><p>r</p></li></ul>'),
  table: memo => memo.commands.insertTable({ rows: 2, cols: 2 }),
  addRowAfter: memo => memo.commands.addRowAfter(),
  addRowBefore: memo => memo.commands.addRowBefore(),
  addColumnAfter: memo => memo.commands.addColumnAfter(),
  addColumnBefore: memo => memo.commands.addColumnBefore(),
  ...Object.fromEntries(ACTIONS.map(name => [name, (memo: Editor) => runAction(memo, name)])),
}

const turn = fc.record({
  person: fc.nat(1),
  what: fc.oneof(
    { weight: 3, arbitrary: fc.constantFrom('undo' as const, 'undo' as const, 'redo' as const) },
    { weight: 4, arbitrary: fc.constant('type') },
    { weight: 3, arbitrary: fc.constantFrom(...Object.keys(CHANGES)) },
  ),
  place: fc.noBias(fc.nat(999)),
  isNewStep: fc.boolean(),
})

test('whatever two people do in turns, undo and redo leave the other’s letters, and take back one’s own work whole', () => {
  const turns = fc.property(fc.array(turn, { maxLength: 40, size: 'max' }), turns => {
    const { editors, copies, act } = openForTurns(`<p>one</p>${TABLE}<p>two</p>`)
    const writers = new Map<string, number>()
    /** The memo before the last step, while its author can still undo just that. */
    let last: { person: number; before: unknown } | undefined
    for (const { person, what, place, isNewStep } of turns) {
      const memo = editors[person]
      const before = memo.getJSON()
      const { undoStack } = undoManagerOf(copies[person])
      const steps = undoStack.length
      if (what === 'undo' || what === 'redo') {
        const letters = [...memo.state.doc.textContent].filter(letter => writers.get(letter) === 1 - person)
        act(person, () => memo.commands[what]())
        const left = [...memo.state.doc.textContent]
        expect(left).toEqual(expect.arrayContaining(letters))
        const written = left.filter(letter => writers.has(letter))
        expect(written).toEqual([...new Set(written)])
        if (what === 'undo' && last?.person === person) expect(memo.getJSON()).toEqual(last.before)
        last = undefined
      } else {
        act(
          person,
          ({ state, view }) => {
            const at = state.doc.resolve(place % (state.doc.content.size + 1))
            view.dispatch(state.tr.setSelection(Selection.near(at)))
            if (CHANGES[what]) return CHANGES[what](memo)
            const letter = String.fromCharCode(0x4e00 + writers.size)
            writers.set(letter, person)
            memo.commands.insertContent(letter)
          },
          isNewStep,
        )
        const changed = undoStack.length - steps
        if (changed === 1) last = { person, before }
        else if (changed || last?.person !== person) last = undefined
      }
      expect(editors[1 - person].getJSON()).toEqual(memo.getJSON())
      memo.state.doc.descendants(node => {
        if (node.type.name === 'table') expect(isUneven(TableMap.get(node))).toBe(false)
      })
    }
    for (const editor of editors) editor.destroy()
    document.body.replaceChildren()
  })
  fc.assert(turns, randomRuns(40))
})

test.each([
  ['at its end', 'two', 'one|two please|three'],
  ['within', 'tw', 'one|tw pleaseo|three'],
])(
  'a deleted line comes back whole in which a colleague was writing %s, and they go on there',
  (_where, place, result) => {
    for (const first of [0, 1])
      for (const isQuick of [true, false]) {
        const { editors, copies, synchronise, cross } = openSharedMemo(
          2,
          '<p data-id="a">one</p><p data-id="b">two</p><p data-id="c">three</p>',
        )
        synchronise()
        const [anna, mei] = [editors[first], editors[1 - first]]
        const type = (letters: string) => mei.view.dispatch(mei.state.tr.insertText(letters))
        putCaretBehind(mei, place)
        type(' ple')
        synchronise()
        const { position, node } = findBlock(anna.state.doc, 'b')!
        anna.commands.deleteRange({ from: position, to: position + node.nodeSize })
        type('a')
        cross(copies[first], copies[1 - first])
        if (!isQuick) for (let round = 0; round < 2; round++) synchronise()
        // Whoever is quick does so before they hear of the letters that were late.
        anna.commands.undo()
        type('s')
        for (let round = 0; round < 2; round++) synchronise()
        type('e')
        for (let round = 0; round < 2; round++) synchronise()
        expect(editors.map(editor => editor.getText({ blockSeparator: '|' }))).toEqual(Array(2).fill(result))
      }
  },
)

test('a deleted list item in which a colleague was writing leaves the list in one piece, also when it comes back', () => {
  const item = (word: string) => `<li data-id="${word}-item"><p data-id="${word}">${word}</p></li>`
  const { editors, copies, synchronise, cross } = openSharedMemo(
    2,
    `<ul>${['one', 'two', 'three'].map(item).join('')}</ul>`,
  )
  synchronise()
  const [anna, mei] = editors
  const drawn = () => editors.map(({ state }) => state.doc.toString())
  const list = (...lines: string[]) =>
    Array(2).fill(`doc(bulletList(${lines.map(line => `listItem(paragraph("${line}"))`).join(', ')}))`)
  putCaretBehind(mei, 'two')
  const { position, node } = findBlock(anna.state.doc, 'two')!
  anna.commands.deleteRange({ from: position - 1, to: position + node.nodeSize + 1 })
  mei.view.dispatch(mei.state.tr.insertText('!'))
  cross(copies[0], copies[1])
  for (let round = 0; round < 2; round++) synchronise()
  expect(drawn()).toEqual(list('one', '!', 'three'))
  anna.commands.undo()
  for (let round = 0; round < 2; round++) synchronise()
  expect(drawn()).toEqual(list('one', 'two!', 'three'))
})

test('an emptied list item that Backspace took out of its list comes back whole when a colleague has written on in it', () => {
  const { editors, act } = openForTurns('<ul><li><p>one</p></li><li><p>two</p></li></ul>')
  const [anna, mei] = editors
  const before = anna.state.doc.toString()
  const press = (key: string) => {
    const event = new KeyboardEvent('keydown', { key })
    anna.view.someProp('handleKeyDown', handle => handle(anna.view, event))
  }
  const type = (letters: string) => mei.view.dispatch(mei.state.tr.insertText(letters))
  putCaretBehind(mei, 'two')
  act(0, () => {
    putCaretBehind(anna, 'two')
    const { head } = anna.state.selection
    anna.commands.setTextSelection({ from: head - 3, to: head })
    press('Delete')
  })
  act(1, () => type(' pl'))
  act(0, () => press('Backspace'), false)
  act(1, () => type('ease'))
  for (let step = 0; step < 2; step++) act(0, () => anna.commands.undo())
  expect(editors.map(({ state }) => state.doc.toString())).toEqual(
    Array(2).fill(before.replace('two', 'two please')),
  )
})

test('undo leaves an earlier sentence alone when a colleague has made the line of the last one a heading', () => {
  const { editors, act } = openForTurns(PLAIN)
  const [anna, mei] = editors
  for (const word of ['one', 'two']) {
    putCaretBehind(anna, word)
    act(0, () => anna.commands.insertContent('!'))
  }
  putCaretBehind(mei, 'two')
  act(1, () => runAction(mei, 'heading1'))
  act(0, () => anna.commands.undo())
  expect(editors.map(editor => editor.getText({ blockSeparator: '|' }))).toEqual(Array(2).fill('one!|two!'))
})

test.each<[string, (anna: Editor, mei: Editor) => unknown]>([
  ['its own conversion is undone', anna => [runAction(anna, 'text'), anna.commands.undo()]],
  ['a colleague converts the next one', (_anna, mei) => [runAction(mei, 'bulletList')]],
])('a line that lost a new id to undo stays whole when %s', (_when, act) => {
  const { editors, copies, synchronise } = openSharedMemo(2, '<ul><li><p>one</p></li></ul><p>two</p>')
  const [anna, mei] = editors
  undoManagerOf(copies[0]).captureTimeout = 0
  const type = () => anna.view.dispatch(anna.state.tr.insertText('x'))
  putCaretBefore(anna, 'two')
  type()
  anna.commands.setTextSelection({ from: 3, to: 11 })
  type()
  anna.commands.undo()
  synchronise()
  putCaretBehind(anna, 'one')
  putCaretBehind(mei, 'two')
  act(anna, mei)
  synchronise()
  expect(anna.state.doc.textContent).toBe('onextwo')
})

test('undo brings a deleted line back again after redo when a colleague has written in what was split off from it', () => {
  const { editors, showCarets, act } = openForTurns('<p>one two</p>')
  const [anna, mei] = editors
  putCaretBehind(mei, 'two')
  showCarets()
  putCaretBehind(anna, 'one')
  act(0, () => anna.commands.splitBlock())
  act(0, () => anna.commands.deleteRange({ from: 5, to: 11 }), false)
  putCaretBehind(mei, 'one')
  act(1, () => mei.commands.insertContent('MEI'))
  for (const command of ['undo', 'redo', 'undo'] as const) act(0, () => anna.commands[command]())
  expect(editors.map(editor => editor.getText({ blockSeparator: '|' }))).toEqual(Array(2).fill('MEI|one two'))
})
