import type { Editor } from '@tiptap/core'
import type { Node, Slice } from '@tiptap/pm/model'
import { CellSelection } from '@tiptap/pm/tables'
import fc from 'fast-check'
import { afterEach, expect, test } from 'vitest'
import { randomRuns } from '../../../common/testing/randomRuns.ts'
import { copyOrCutBlock } from '../../blocks/actions/copyOrCutBlock.ts'
import { copiedFrom } from '../../blocks/actions/gridBlocks.ts'
import { resolveAnchorRanges, splitAnchorIntoParts } from '../../collab/anchors/anchorParts.ts'
import { getAnchorQuote } from '../../collab/anchors/anchorText.ts'
import { createCommentAnchor } from '../../collab/anchors/commentAnchor.ts'
import { asOneUndoStep } from '../../editing/yjs/asOneUndoStep.ts'
import { moveBlock, positionsInLines } from '../../testing/randomEdits.ts'
import { openSharedMemo } from '../../testing/testMemo.ts'
import { pasteInto } from '../../tools/paste/testing/pasteInto.ts'
import type { AnchoredThread, AnchorUpdate } from './anchorHistory.ts'
import { remapAnchors } from './remapAnchors.ts'

afterEach(() => document.body.replaceChildren())

/** Every word of these memos is one letter that stands nowhere else. */
const LINES = ['abcdef', 'ghijkl', 'mnopqr', 'stuvwx']
const MEMO = LINES.map((line, at) => `<p data-id="${at}">${line}</p>`).join('')
const TYPED = 0x4e00

const EDITS = ['type', 'delete', 'split', 'join', 'convert', 'quote', 'move'] as const
type Edit = (typeof EDITS)[number] | 'undo' | 'redo'

interface Step {
  person: number
  edit: Edit
  place: number
  target: number
}

function apply(editor: Editor, { edit, place, target }: Step, letter: string) {
  const { state, view, commands } = editor
  const { doc } = state
  const places = positionsInLines(doc)
  const at = places[place % places.length]
  const $at = doc.resolve(at)
  if (edit === 'type') view.dispatch(state.tr.insertText(letter, at))
  if (edit === 'delete' && $at.nodeAfter) view.dispatch(state.tr.delete(at, at + 1))
  if (edit === 'split') editor.chain().setTextSelection(at).splitBlock().run()
  if (edit === 'join') editor.chain().setTextSelection($at.start()).joinBackward().run()
  if (edit === 'convert') editor.chain().setTextSelection(at).toggleHeading({ level: 2 }).run()
  if (edit === 'quote') editor.chain().setTextSelection(at).toggleBlockquote().run()
  if (edit === 'undo') commands.undo()
  if (edit === 'redo') commands.redo()
  if (edit === 'move') view.dispatch(moveBlock(state, at, target).setMeta('uiEvent', 'drop'))
}

const lettersIn = ({ state: { doc } }: Editor, from = 0, to = doc.content.size) => [
  ...doc.textBetween(from, to),
]

/** People with one comment thread, which the server keeps for them. */
function openWithThread(people: number, from: number, to: number, content = MEMO) {
  const memo = openSharedMemo(people, content)
  const [first] = memo.editors
  const commented = lettersIn(first, from, to)
  const thread: AnchoredThread = {
    id: 'thread',
    anchor: splitAnchorIntoParts(first, createCommentAnchor(first, from, to)!, from, to, {
      moduleEntry: true,
    }),
    anchorText: first.state.doc.textBetween(from, to, ' '),
  }
  const threads = memo.editors.map(() => thread)
  let onServer = thread
  const anchors = memo.editors.map((editor, person) =>
    remapAnchors(editor, {
      threads: () => [threads[person]],
      reanchor([{ anchor, anchorText }]: AnchorUpdate[]) {
        threads[person] = onServer = { ...thread, anchor, anchorText }
      },
    }),
  )
  const ranges = (person: number) => resolveAnchorRanges(memo.editors[person], threads[person].anchor)
  return {
    ...memo,
    commented,

    ranges,
    covered: (person: number) =>
      ranges(person).map(({ from, to }) => lettersIn(memo.editors[person], from, to)),
    /** The line of the commented words, up to their end. */
    linesToComment: () =>
      memo.editors.map(({ state: { doc } }, person) => {
        const [range] = ranges(person)
        return range && range.from < range.to
          ? doc.textBetween(doc.resolve(range.from).start(), range.to)
          : ''
      }),
    quotes: () => memo.editors.map((editor, person) => getAnchorQuote(editor, threads[person].anchor)),
    blocks(person: number) {
      const { doc } = memo.editors[person].state
      return new Set(
        ranges(person).flatMap(({ from, to }) => [doc.resolve(from).index(0), doc.resolve(to).index(0)]),
      ).size
    },
    synchronise() {
      memo.synchronise()
      threads.fill(onServer)
      for (const { locate } of anchors) locate()
    },
    end() {
      for (const { end } of anchors) end()
      for (const editor of memo.editors) editor.destroy()
      document.body.replaceChildren()
    },
  }
}

/** Anna and Mei, who begins a thread. Anna's page knows nothing of it until it gets it from the server. */
function openForLateThread(content: string) {
  const { editors, synchronise } = openSharedMemo(2, content)
  const [anna, mei] = editors
  let threads: AnchoredThread[] = []
  const { locate, end } = remapAnchors(anna, {
    threads: () => threads,
    reanchor: updates => {
      threads = updates.map(({ threadId: id, ...place }) => ({ id, ...place }))
    },
  })
  return {
    anna,
    mei,
    synchronise,
    locate,
    begin: (from: number, to: number): AnchoredThread => ({
      id: 'late',
      anchor: createCommentAnchor(mei, from, to)!,
      anchorText: mei.state.doc.textBetween(from, to),
    }),
    receive(thread: AnchoredThread) {
      threads = [thread]
    },
    anchor: () => threads[0].anchor,
    end() {
      end()
      for (const editor of editors) editor.destroy()
      document.body.replaceChildren()
    },
  }
}

function findText({ state }: Editor, text: string): number {
  let found = 0
  state.doc.descendants((node, position) => {
    const at = node.isTextblock ? node.textContent.indexOf(text) : -1
    if (!found && at >= 0) found = position + 1 + at
  })
  return found
}

/** Puts text before, within or behind a word. */
function typeAt(editor: Editor, place: 'before' | 'within' | 'behind', word: string, text: string) {
  const { state, view } = editor
  const start = findText(editor, word)
  const offset = { before: 0, within: 2, behind: word.length }[place]
  asOneUndoStep(editor, () => view.dispatch(state.tr.insertText(text, start + offset)))
}

function deleteText(editor: Editor, text: string) {
  const from = findText(editor, text)
  asOneUndoStep(editor, () => editor.commands.deleteRange({ from, to: from + text.length }))
}

const PLACES = ['before', 'within', 'behind'] as const
const WORD_AND_MORE = '<p>hello world and more</p>'
/** "world" */
const WORD = [7, 12] as const

test('text in the place of deleted commented words belongs to the comment if their writer deleted them', () => {
  const memo = openWithThread(2, ...WORD, WORD_AND_MORE)
  const [anna, mei] = memo.editors
  const quotesAfter = (edit: () => void) => {
    edit()
    memo.synchronise()
    return memo.quotes()
  }
  const typeAfterHello = (editor: Editor, text: string) => () => typeAt(editor, 'behind', 'hello ', text)
  expect(quotesAfter(() => deleteText(anna, 'world'))).toEqual(['', ''])
  expect(quotesAfter(typeAfterHello(mei, 'XX'))).toEqual(['', ''])
  expect(quotesAfter(() => mei.commands.undo())).toEqual(['', ''])
  expect(quotesAfter(typeAfterHello(anna, 'pl'))).toEqual(['pl', 'pl'])
  expect(quotesAfter(() => typeAt(anna, 'behind', 'pl', 'anet'))).toEqual(['planet', 'planet'])
  for (const quote of ['pl', '', 'world'])
    expect(quotesAfter(() => anna.commands.undo())).toEqual([quote, quote])
  for (const quote of ['', 'pl', 'planet'])
    expect(quotesAfter(() => anna.commands.redo())).toEqual([quote, quote])
  expect(quotesAfter(() => deleteText(anna, 'hello planet'))).toEqual(['', ''])
  expect(quotesAfter(() => typeAt(anna, 'before', ' and', 'Something else'))).toEqual(['', ''])
  memo.end()
})

test.each(PLACES.flatMap(place => [0, 1].map(writer => ({ place, writer }))))(
  'text typed $place commented words by person $writer is never taken for them, and undo brings the comment back',
  ({ place, writer }) => {
    const memo = openWithThread(2, ...WORD, WORD_AND_MORE)
    const [anna] = memo.editors
    typeAt(memo.editors[writer], place, 'world', 'BIG')
    memo.synchronise()
    const quote = { before: 'world', within: 'woBIGrld', behind: 'worldBIG' }[place]
    const [commented] = memo.quotes()
    expect([quote, 'world']).toContain(commented)
    for (let time = 0; time < 2; time++) {
      deleteText(anna, commented)
      memo.synchronise()
      expect(memo.quotes()).toEqual(['', ''])
      anna.commands.undo()
      memo.synchronise()
      expect(memo.quotes()).toEqual([commented, commented])
      anna.commands.redo()
      memo.synchronise()
      expect(memo.quotes()).toEqual(['', ''])
      anna.commands.undo()
      memo.synchronise()
    }
    memo.end()
  },
)

test.each<[string, (anna: Editor) => void]>([
  ['makes their line a heading', anna => anna.commands.toggleHeading({ level: 2 })],
  ['puts their line into a quote', anna => anna.commands.toggleBlockquote()],
  ['splits their line before them', anna => anna.commands.splitBlock()],
  [
    'moves their line',
    ({ view, state }) => {
      const line = state.doc.child(1)
      view.dispatch(
        state.tr
          .delete(7, 7 + line.nodeSize)
          .insert(0, line)
          .setMeta('uiEvent', 'drop'),
      )
    },
  ],
  [
    'deletes and restores them',
    anna => {
      asOneUndoStep(anna, () => anna.commands.deleteRange({ from: 21, to: 30 }))
      anna.commands.undo()
    },
  ],
])('a comment on the last of equal words stays there when a colleague %s meanwhile', (_what, edit) => {
  const memo = openForLateThread('<p>other</p><p>a word, a word, a word</p>')
  const { anna, mei } = memo
  const thread = memo.begin(26, 30)
  expect(mei.state.doc.textBetween(24, 30)).toBe('a word')
  anna.commands.setTextSelection(15)
  asOneUndoStep(anna, () => edit(anna))
  memo.synchronise()
  memo.receive(thread)
  memo.locate()
  for (const editor of [anna, mei]) {
    const { doc } = editor.state
    const [{ from, to }] = resolveAnchorRanges(editor, memo.anchor())
    const $from = doc.resolve(from)
    expect([doc.textBetween(from, to), $from.end() - to]).toEqual(['word', 0])
    expect($from.parent.textContent).toContain('word, a word')
  }
  memo.end()
})

test.each([
  ['what stands behind a comment', 8, 14],
  ['the commented words', 5, 8],
  ['half of them with what follows', 6, 11],
])('undo that brings back %s leaves the comment where it was, for everybody', (_what, from, to) => {
  const memo = openWithThread(2, 5, 8, '<p>one two three</p>')
  for (let time = 0; time < 2; time++) {
    asOneUndoStep(memo.editors[0], () => memo.editors[0].commands.deleteRange({ from, to }))
    memo.synchronise()
    memo.editors[0].commands.undo()
    memo.synchronise()
    expect(memo.quotes()).toEqual(['two', 'two'])
  }
  memo.end()
})

test.each([
  [8, 11, 'one', 'one'],
  [19, 29, 'two 😀fish', 'two bird'],
  [23, 29, '😀fish', 'bird'],
])(
  'the comment at %i keeps its words when all around and in them is replaced, and when that is undone',
  (from, to, before, after) => {
    const memo = openWithThread(2, from, to, '<p>😀fish one 😀fish two 😀fish</p><p>a 😀fish</p>')
    const [editor] = memo.editors
    expect(memo.quotes()).toEqual([before, before])
    editor.commands.setSearchTerm('😀FISH')
    editor.commands.replaceAll('bird')
    memo.synchronise()
    expect(memo.quotes()).toEqual([after, after])
    editor.commands.undo()
    memo.synchronise()
    expect(memo.quotes()).toEqual([before, before])
    memo.end()
  },
)

test.each<[string, (anna: Editor) => void]>([
  ['makes their line a heading', anna => anna.commands.toggleHeading({ level: 2 })],
  ['makes their line a list item', anna => anna.commands.toggleBulletList()],
  ['drags their line', ({ view, state }) => view.dispatch(moveBlock(state, 8, 4).setMeta('uiEvent', 'drop'))],
])(
  'undo keeps the comment on the last of equal words when somebody %s and a colleague writes in it',
  (_what, edit) => {
    const memo = openWithThread(
      2,
      17,
      21,
      '<p>word</p><p>a word, a word</p><p>a word</p><p>one</p><p>two</p>',
    )
    const [anna, mei] = memo.editors
    for (let time = 0; time < 2; time++) {
      anna.commands.setTextSelection(8)
      asOneUndoStep(anna, () => edit(anna))
      memo.synchronise()
      typeAt(mei, 'before', 'a word, a word', 'not ')
      memo.synchronise()
      anna.commands.undo()
      memo.synchronise()
      const line = `${'not '.repeat(time + 1)}a word, a word`
      expect(memo.linesToComment()).toEqual([line, line])
    }
    memo.end()
  },
)

/** Cuts a range or the block at a position as the keyboard does. Returns what pastes it. */
function cut(editor: Editor, from: number, to?: number) {
  if (to === undefined) editor.commands.setNodeSelection(from)
  else editor.commands.setTextSelection({ from, to })
  return cutSelection(editor)
}

function cutSelection(editor: Editor) {
  const clipboardData = new DataTransfer()
  const tell = (type: 'cut' | 'paste') =>
    editor.view.dom.dispatchEvent(
      new ClipboardEvent(type, { clipboardData, bubbles: true, cancelable: true }),
    )
  tell('cut')
  return (at: number) => {
    editor.commands.setTextSelection(at)
    tell('paste')
  }
}

const endOf = ({ state }: Editor) => state.doc.content.size - 1

test.each([
  ['the words alone', 17, 21, 'word'],
  ['with what stands around them', 7, 28, 'a word, a word'],
  ['with whole lines', 3, 33, 'rd: a word, a word'],
])(
  'a comment goes along when its words are cut, %s, to the first place where they are pasted',
  (_what, from, to, pasted) => {
    const memo = openWithThread(2, 17, 21, '<p>word: a word, a word, a word</p><p>word</p><p>end:</p>')
    const [anna, mei] = memo.editors
    const expectLine = (line: string) => {
      memo.synchronise()
      expect(memo.linesToComment()).toEqual([line, line])
    }
    const paste = cut(anna, from, to)
    expectLine('')
    typeAt(mei, 'before', 'end', 'word ')
    memo.synchronise()
    paste(endOf(anna))
    expectLine(`word end:${pasted}`)
    paste(1)
    expectLine(`word end:${pasted}`)
    for (const line of [`word end:${pasted}`, '', 'word: a word, a word']) {
      anna.commands.undo()
      expectLine(line)
    }
    for (const line of ['', `word end:${pasted}`]) {
      anna.commands.redo()
      expectLine(line)
    }
    anna.commands.undo()
    paste(1)
    expectLine(pasted)
    memo.end()
  },
)

test('a comment returns to its words when a paste is undone in which a colleague has written', () => {
  const memo = openWithThread(2, 5, 9, '<p>the word is</p><p>end:</p>')
  const [anna, mei] = memo.editors
  cut(anna, 5, 9)(endOf(anna))
  memo.synchronise()
  mei.commands.insertContentAt(endOf(mei) - 2, '!')
  memo.synchronise()
  expect(memo.quotes()).toEqual(['wo!rd', 'wo!rd'])
  anna.commands.undo()
  anna.commands.undo()
  memo.synchronise()
  expect(memo.quotes()).toEqual(['word', 'word'])
  expect(memo.linesToComment()).toEqual(['the word', 'the word'])
  memo.end()
})

test('a comment never comes to the same word in other text that is pasted or restored', () => {
  const memo = openWithThread(1, 5, 9, '<p>the word is</p><p>a word</p><p>end</p>')
  const [anna] = memo.editors
  const paste = cut(anna, 1, 12)
  cut(anna, 3, 9)(endOf(anna))
  expect(memo.quotes()).toEqual([''])
  anna.commands.undo()
  anna.commands.undo()
  expect(memo.quotes()).toEqual([''])
  anna.commands.undo()
  paste(endOf(anna))
  expect(memo.linesToComment()).toEqual(['the word'])
  memo.end()
})

test.each([
  ['code block', '<pre data-id="block"><code>one</code></pre>', 5],
  ['picture', '<img data-id="block" src="https://a.orvik.com/one.png">', 1],
  [
    'meeting card',
    `<div data-type="aiMeetingNote" data-meeting='{"cardId":"m","recordingStatus":"STOPPED"}'></div>`,
    1,
  ],
])(
  'a comment on a %s goes along when the block is dragged, or cut and pasted',
  async (_what, block, size) => {
    const memo = openWithThread(2, 5, 5 + size, `<p>top</p>${block}<p>middle</p><p>end</p>`)
    const [anna, mei] = memo.editors
    const commented = () => {
      memo.synchronise()
      return memo
        .ranges(1)
        .map(({ from, to }) => mei.state.doc.slice(from, to).content.firstChild?.toString())
    }
    const [first] = commented()
    const { doc, tr } = anna.state
    anna.view.dispatch(
      tr
        .delete(5, 5 + size)
        .insert(13, doc.child(1))
        .setMeta('uiEvent', 'drop'),
    )
    expect(commented()).toEqual([first])
    const paste = cut(anna, 13)
    pasteInto(anna, { 'text/html': '<img src="https://a.orvik.com/other.png">' })
    expect(commented()).toEqual([])
    paste(1)
    expect(commented()).toEqual([first])

    let html = ''
    const write = async (slice: Slice) => {
      html = anna.view.serializeForClipboard(slice).dom.innerHTML
      return true
    }
    await copyOrCutBlock(anna, memo.ranges(0)[0].from, { cut: true, write })
    expect(commented()).toEqual([])
    anna.commands.setTextSelection(endOf(anna))
    pasteInto(anna, { 'text/html': html })
    expect(commented()).toEqual([first])
    memo.end()
  },
)

test('a comment on a database goes along to the new table that the server makes when it is pasted', () => {
  const memo = openWithThread(1, 5, 6, '<p>top</p><div data-type="gridTable" data-grid-table-id="a"></div>')
  const [{ state, view }] = memo.editors
  view.dispatch(state.tr.delete(5, 6).setMeta('uiEvent', 'cut'))
  const paste = (tableId: string, copied: string) => {
    copiedFrom.set(tableId, copied)
    const copy = state.schema.nodes.gridTable.create({ tableId, localId: tableId })
    view.dispatch(view.state.tr.insert(0, copy).setMeta('paste', true))
  }
  const commented = () => memo.ranges(0).filter(({ from, to }) => from < to)
  paste('copy of another', 'another')
  expect(commented()).toEqual([])
  paste('copy', 'a')
  expect(commented()).toEqual([{ from: 0, to: 1 }])
  memo.end()
})

test.each<[string, (doc: Node, cells: readonly number[]) => CellSelection]>([
  ['row', (doc, [, , cell]) => CellSelection.rowSelection(doc.resolve(cell))],
  ['column', (doc, [, , cell]) => CellSelection.colSelection(doc.resolve(cell))],
  ['cell', (doc, [, , cell]) => CellSelection.create(doc, cell)],
  ['table', (doc, [first, , , last]) => CellSelection.create(doc, first, last)],
])('a comment goes along when its %s is cut and pasted over other cells', (_what, select) => {
  const table = (...texts: string[]) => {
    const [a, b, c, d] = texts.map(text => `<td><p>${text}</p></td>`)
    return `<table><tr>${a}${b}</tr><tr>${c}${d}</tr></table>`
  }
  const memo = openWithThread(2, 20, 25, table('one', 'two', 'three', 'four') + table('old', '', '', ''))
  const [anna] = memo.editors
  const expectQuote = (quote: string) => {
    memo.synchronise()
    expect(memo.quotes()).toEqual([quote, quote])
  }
  expectQuote('three')
  const cells: number[] = []
  anna.state.doc.descendants(
    (node, position) => void (node.type.name === 'tableCell' && cells.push(position)),
  )
  anna.view.dispatch(anna.state.tr.setSelection(select(anna.state.doc, cells)))
  const paste = cutSelection(anna)
  expectQuote('')
  paste(findText(anna, 'old'))
  expectQuote('three')
  for (const quote of ['', 'three']) {
    anna.commands.undo()
    expectQuote(quote)
  }
  for (const quote of ['', 'three']) {
    anna.commands.redo()
    expectQuote(quote)
  }
  memo.end()
})

const anywhere = fc.noBias(fc.nat(999))
const stepsOf = (people: number, edits: readonly Edit[]) =>
  fc.array(
    fc.record({
      person: fc.nat(people - 1),
      edit: fc.constantFrom(...edits),
      place: anywhere,
      target: anywhere,
    }),
    { minLength: 3, maxLength: 25, size: 'max' },
  )
const range = fc.record({ line: fc.nat(3), start: fc.nat(5), length: fc.integer({ min: 1, max: 6 }) })

test.each([
  ['one person edits, undoes and redoes', 1, [...EDITS, 'undo', 'redo'] as Edit[]],
  ['two people edit in turns, undo and redo', 2, [...EDITS, 'undo', 'redo'] as Edit[]],
])('a thread stays on its words while %s', (_what, people, edits) => {
  fc.assert(
    fc.property(stepsOf(people, edits), range, (steps, { line, start, length }) => {
      const from = line * 8 + 1 + start
      const memo = openWithThread(people, from, Math.min(from + length, line * 8 + 7))
      const others = LINES.join('')
        .split('')
        .filter(letter => !memo.commented.includes(letter))
      steps.forEach((step, at) => {
        const editor = memo.editors[step.person]
        // A thread over several blocks leaves behind what is dragged away.
        if (step.edit === 'move' && memo.blocks(step.person) > 1) return
        asOneUndoStep(editor, () => apply(editor, step, String.fromCharCode(TYPED + at)))
        memo.synchronise()
        for (let person = 0; person < people; person++) {
          const covered = memo.covered(person).flat()
          const remaining = lettersIn(memo.editors[person])
          expect(covered.filter(letter => others.includes(letter))).toEqual([])
          const expected = memo.commented.filter(letter => remaining.includes(letter))
          expect(covered.filter(letter => memo.commented.includes(letter)).sort()).toEqual(expected)
        }
      })
      memo.end()
    }),
    randomRuns(60),
  )
})

test('edits that cross can cost a thread its words, but never bring it to others', () => {
  fc.assert(
    fc.property(
      stepsOf(2, EDITS),
      fc.array(fc.boolean()),
      range,
      (steps, meetings, { line, start, length }) => {
        const from = line * 8 + 1 + start
        const memo = openWithThread(2, from, Math.min(from + length, line * 8 + 7))
        const others = [...LINES.join('')].filter(letter => !LINES[line].includes(letter))
        steps.forEach((step, at) => {
          // What is joined to the commented line belongs to it.
          if (step.edit === 'join') return
          asOneUndoStep(memo.editors[step.person], () =>
            apply(memo.editors[step.person], step, String.fromCharCode(TYPED + at)),
          )
          if (meetings[at]) memo.synchronise()
        })
        memo.synchronise()
        const [anna, mei] = [0, 1].map(person => memo.covered(person).flat())
        expect(anna).toEqual(mei)
        // Blocks may come to stand between the two halves of a thread that was split.
        if (memo.blocks(0) <= 1) expect(anna.filter(letter => others.includes(letter))).toEqual([])
        memo.end()
      },
    ),
    randomRuns(60),
  )
})

/** The same few words everywhere. The colour of each letter tells it apart. */
const REPEATING = LINES.map((line, id) => {
  const letters = [...line].map(
    (letter, at) => `<span style="color: #0000${letter.charCodeAt(0).toString(16)}">${'ab'[at % 2]}</span>`,
  )
  return `<p data-id="${id}">${letters.join('')}</p>`
}).join('')

/** The colours of the letters in a range, as the letters of `LINES`. */
function colouredIn({ state: { doc } }: Editor, from = 0, to = doc.content.size): string[] {
  const letters: string[] = []
  doc.nodesBetween(from, to, (node, position) => {
    const { color } = node.marks.find(({ type }) => type.name === 'textStyle')?.attrs ?? {}
    const length = Math.min(to, position + node.nodeSize) - Math.max(from, position)
    if (node.isText) letters.push(...Array(length).fill(color))
  })
  return letters
}

test('a thread that begins while a colleague rebuilds its line never comes to the same words elsewhere', () => {
  // Without joins: y-tiptap writes a joined line in place, and keeps letters that read the same.
  const rebuilding = stepsOf(1, ['split', 'convert', 'quote', 'move', 'undo', 'redo'] as Edit[])
  fc.assert(
    fc.property(rebuilding, range, (steps, { line, start, length }) => {
      const memo = openForLateThread(REPEATING)
      const { anna, mei } = memo
      for (const step of steps.slice(0, 4)) asOneUndoStep(anna, () => apply(anna, step, ''))
      const from = line * 8 + 1 + start
      const to = Math.min(from + length, line * 8 + 7)
      const own = colouredIn(mei, from, to)
      memo.receive(memo.begin(from, to))
      memo.synchronise()
      memo.locate()
      const covered = resolveAnchorRanges(anna, memo.anchor()).flatMap(({ from, to }) =>
        colouredIn(anna, from, to),
      )
      expect(covered.filter(letter => !own.includes(letter))).toEqual([])
      memo.end()
    }),
    randomRuns(60),
  )
})

test('a thread that begins on a word which a colleague is splitting comes to both halves', () => {
  const memo = openForLateThread('<p>seven eight nine</p>')
  const { anna } = memo
  const start = 1 + 'seven '.length
  for (const place of [start, start + 'ei'.length + 2])
    asOneUndoStep(anna, () => anna.chain().setTextSelection(place).splitBlock().run())
  memo.receive(memo.begin(start, start + 'eight'.length))
  memo.synchronise()
  memo.locate()
  expect(getAnchorQuote(anna, memo.anchor())).toBe('ei ght')
  memo.end()
})
