import type { Editor } from '@tiptap/core'
import { Fragment, Slice } from '@tiptap/pm/model'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import { type ActionName, runAction } from '../editing/actions.ts'
import { serializeSlice } from '../editing/content/serializeSlice.ts'
import { toggleHeadingFold } from '../editing/headings/toggleHeadingFold.ts'
import { startUndoStep } from '../editing/yjs/asOneUndoStep.ts'
import { takeCaret, withCaret } from '../testing/testCaret.ts'
import { openTestContainer } from '../testing/testContainer.ts'
import { openSharedMemo } from '../testing/testMemo.ts'
import { blockToHandle } from '../tools/blockHandle/blockAtPoint.ts'
import { selectAt, selectionAt } from '../tools/blockHandle/placesOfBlock.ts'
import { loadConverters } from '../tools/paste/markdownPaste.ts'
import { pasteInto } from '../tools/paste/testing/pasteInto.ts'
import { slashMenu } from '../tools/slashMenu/slashCommand.ts'
import { getInsertItems, getSlashCommandItems } from '../tools/slashMenu/slashItems.ts'

openTestContainer({ _name: 'memo', isPC: true })
beforeEach(() => void vi.spyOn(console, 'log').mockImplementation(() => {}))
afterEach(() => document.body.replaceChildren())

const columns = (...each: string[]) =>
  `<div data-type="columns">${each.map(content => `<div data-type="column">${content}</div><div data-type="columnTool"></div>`).join('')}</div>`

function open(content: string): Editor {
  document.body.replaceChildren()
  return takeCaret(openSharedMemo(1, content).editors[0])
}

const drawn = (memo: Editor) => memo.state.doc.toString().replaceAll(', columnTool', '')

/**
 * Runs an action that must leave all but a place of the memo as it was, writes on, and undoes each in one step. Answers what
 * is wrong.
 */
async function faults(name: string, memo: Editor, before: string, place: RegExp, act: () => void) {
  const [start, end] = before.split(place)
  act()
  const isIdle = drawn(memo) === before
  if (!isIdle) {
    startUndoStep(memo.state)
    await userEvent.keyboard('x')
  }
  const after = drawn(memo)
  if (!isIdle) runAction(memo, 'undo')
  runAction(memo, 'undo')
  const undone = drawn(memo)
  return [
    ...(isIdle && !['text', 'memo', 'file'].includes(name) ? [`${name} does nothing`] : []),
    ...(after.startsWith(start) && after.endsWith(end) ? [] : [`${name}: ${after}`]),
    ...(undone === before ? [] : [`${name}, undone: ${undone}`]),
  ]
}

test.each([
  ['alone', '<p>|</p>'],
  ['between lines', '<p>above</p><p>|</p><p>below</p>'],
  ['above a card', '<p>above</p><p>|</p><hr><p>below</p>'],
  ['in a quote', '<blockquote><p>above</p><p>|</p></blockquote><p>below</p>'],
  ['in a cell', '<table><tr><td><p>left</p></td><td><p>|</p></td></tr></table><p>below</p>'],
  ['in an empty column', `${columns('<p>left</p>', '<p>|</p>')}<p>below</p>`],
  ['in a full column', `${columns('<p>left</p>', '<p>above</p><p>|</p>')}<p>below</p>`],
])(
  'what the slash menu does %s takes the place of the line, and one undo gives it back',
  async (_where, content) => {
    const found: string[] = []
    for (const { key } of getSlashCommandItems(open(content))) {
      // In a quote, the same again takes it away.
      if (key === 'blockquote' && content.includes('<blockquote')) continue
      const memo = open(content)
      const before = drawn(memo)
      await userEvent.keyboard('/')
      const index = slashMenu.useStore.getState().items.findIndex(item => item.key === key)
      found.push(...(await faults(key, memo, before, /paragraph(?!\()/, () => slashMenu.runAt(memo, index))))
    }
    expect(found).toEqual([])
  },
)

/** The place behind a block, in what `drawn` answers. */
const behind = (block: string) => new RegExp(`(?<=${block.replace(/[()]/g, '\\$&')})`)

const rule = (memo: Editor) => {
  memo.state.doc.descendants((node, position) => {
    if (node.type.name === 'horizontalRule') memo.commands.setNodeSelection(position)
  })
  return memo
}

test.each([
  ['selected words', '<p>one |two|</p><p>below</p>', 'paragraph("one two")'],
  ['a word of code', '<p></p><pre><code>o|ne| two</code></pre><p>below</p>', 'codeBlock("one two")'],
  ['a selected card', '<p>|</p><hr><p>below</p>', 'horizontalRule'],
  ['a selected card in a column', `${columns('<p>|left</p>', '<hr>')}<p>below</p>`, 'horizontalRule'],
  ['words across columns', `${columns('<p>o|ne</p>', '<p>two|</p>')}<p>below</p>`, 'paragraph("two")'],
  [
    'words across cells',
    '<table><tr><td><p>o|ne</p></td><td><p>two|</p></td></tr></table><p>below</p>',
    'paragraph("two")',
  ],
  ['an item', '<ul><li><p>one|</p></li><li><p>two</p></li></ul><p>below</p>', 'paragraph("one")'],
])('blocks come below %s', async (_what, content, last) => {
  const found: string[] = []
  const { selection } = rule(open(content)).state
  for (const { key, place } of getInsertItems(open(content), () => selection)) {
    // These turn what is selected into one.
    if (place !== 'below' || key === 'blockquote' || key === 'codeBlock') continue
    const memo = rule(open(content))
    const act = () => runAction(memo, key as ActionName)
    found.push(...(await faults(key, memo, drawn(memo), behind(last), act)))
  }
  expect(found).toEqual([])
})

test.each([
  ['a line', '<p>one|</p><p>below</p>', 'paragraph("one")'],
  ['a line in a column', `${columns('<p>one|</p>', '<p>two</p>')}<p>below</p>`, 'paragraph("one")'],
  [
    'a quote',
    '<blockquote><p>one|</p><p>two</p></blockquote><p>below</p>',
    'blockquote(paragraph("one"), paragraph("two"))',
  ],
  [
    'an item with others below it',
    '<ul><li><p>one|</p><ul><li><p>two</p></li></ul></li><li><p>three</p></li></ul>',
    'bulletList(listItem(paragraph("two")))',
  ],
  ['a list', '<ul><li><p>one|</p></li></ul><p>below</p>', 'bulletList(listItem(paragraph("one")))'],
  ['a folded section', '<h2>one|</h2><p>two</p><h2>below</h2>', 'paragraph("two")'],
])('the block menu inserts below %s, wherever the caret is', async (_what, content, last) => {
  const found: string[] = []
  const items = (memo: Editor) => {
    const first = memo.state.doc.firstChild!
    if (first.type.name === 'heading')
      memo.commands.command(({ tr, state }) => toggleHeadingFold(tr, state, first.attrs.id))
    const block = blockToHandle(memo.state.doc, memo.state.selection.$from.before())!
    memo.commands.setTextSelection(memo.state.doc.content.size - 1)
    return { block, items: getInsertItems(memo, place => selectionAt(memo, block, place)) }
  }
  for (const { key, place, value } of items(open(content)).items) {
    if (place !== 'below') continue
    const memo = open(content)
    const { block } = items(memo)
    found.push(
      ...(await faults(key, memo, drawn(memo), behind(last), () => {
        selectAt(memo, block, place)
        runAction(memo, key as ActionName, value as never)
      })),
    )
  }
  expect(found).toEqual([])
})

const CONVERTING = [
  'text',
  'heading2',
  'bulletList',
  'taskList',
  'blockquote',
  'codeBlock',
  'alignCenter',
  'indent',
  'bold',
  'highlight',
] as const

test.each([
  ['a line', '<p>|one|</p>'],
  ['a line in a quote', '<blockquote><p>zero</p><p>|one|</p><p>two</p></blockquote>'],
  [
    'an item with others below it',
    '<ul><li><p>zero</p></li><li><p>|one|</p><ul><li><p>two</p></li></ul></li></ul>',
  ],
  [
    'items of two lists',
    '<ul><li><p>zero</p></li><li><p>o|ne</p></li></ul><ol><li><p>tw|o</p></li><li><p>three</p></li></ol>',
  ],
  ['lines in cells', '<table><tr><td><p>o|ne</p></td><td><p>tw|o</p></td></tr></table>'],
  ['lines in columns', columns('<p>zero</p><p>o|ne</p>', '<p>tw|o</p><p>three</p>')],
  ['lines around a card', '<p>o|ne</p><hr><p>tw|o</p>'],
  ['a quote and the line below it', '<blockquote><p>zero</p><p>o|ne</p></blockquote><p>tw|o</p>'],
  ['code and the line below it', '<pre><code>o|ne</code></pre><p>tw|o</p>'],
  ['lines above columns and in them', `<p>o|ne</p>${columns('<p>tw|o</p>', '<p>three</p>')}`],
])(
  'looks and kinds of %s keep every word and the lines around, and one undo gives them back',
  (_what, content) => {
    const found: string[] = []
    for (const action of CONVERTING) {
      const memo = open(`<p>above</p>${content}<p>below</p>`)
      const before = memo.getHTML()
      const text = () => memo.getText().match(/\w+/g)!.join(' ')
      const written = text()
      runAction(memo, action, 'red')
      if (text() !== written) found.push(`${action} makes ${text()}`)
      const { firstChild, lastChild } = memo.state.doc
      const around = `${firstChild} ${lastChild}`
      if (around !== 'paragraph("above") paragraph("below")') found.push(`${action} makes ${around}`)
      if (memo.getHTML() === before && !['text', 'indent'].includes(action))
        found.push(`${action} does nothing`)
      runAction(memo, 'undo')
      if (memo.getHTML() !== before) found.push(`${action}, undone: ${drawn(memo)}`)
    }
    expect(found).toEqual([])
  },
)

type Clipboard = [forms: Record<string, string>, files?: File[]]

/** What a memo writes to the clipboard when its first block is copied. */
function copied(content: string): Clipboard {
  const { view, state } = open(`${content}<p>|</p>`)
  return [{ 'text/html': serializeSlice(view, new Slice(Fragment.from(state.doc.firstChild), 0, 0)).html }]
}

const TABLE = '<table><tr><td>1</td><td>2</td></tr></table>'
const CLIPBOARDS: Record<string, () => Clipboard> = {
  'a word': () => [{ 'text/plain': 'word' }],
  lines: () => [{ 'text/plain': 'one\ntwo' }],
  'a list': () => [{ 'text/html': '<ul><li>one</li><li>two</li></ul>' }],
  'a table': () => [{ 'text/html': TABLE }],
  'text and a table': () => [{ 'text/html': `<p>text</p>${TABLE}` }],
  'a divider of a memo': () => copied('<hr>'),
  'a list of a memo that ends in a card': () => copied('<ul><li><p>one</p><hr></li></ul>'),
  'a picture': () => [{}, [new File(['picture'], 'Plan.png', { type: 'image/png' })]],
}

/** A paste may begin or end in a list. */
const withoutLists = (html: string) => html.replace(/<\/?(ul|li)\b[^>]*>/g, '')

test.each([
  ['into an empty line', '<p>|</p>'],
  ['amid a line', '<p>one |two</p>'],
  ['in place of a word', '<p>one |two|</p>'],
  ['into an item', '<ul><li><p>one |</p></li><li><p>two</p></li></ul>'],
  ['into a quote', '<blockquote><p>|</p></blockquote>'],
  ['into a column', columns('<p>left |</p>', '<hr><p>right</p>')],
  ['into a cell', '<table><tr><td><p>left |</p></td><td><p>right</p></td></tr></table>'],
])('the next word stands right behind what is pasted %s, and undo takes back each', async (_where, place) => {
  await loadConverters()
  const found: string[] = []
  for (const [name, read] of Object.entries(CLIPBOARDS)) {
    // Cells replace cells.
    if (place.startsWith('<table') && name === 'a table') continue
    const clipboard = read()
    const memo = open(`${place}<hr><p>below</p>`)
    const before = withCaret(memo)
    // A block takes the place of an empty line.
    const [start, ...rest] = withoutLists(before).split(/(?:<p>)?\|/)
    pasteInto(memo, ...clipboard)
    await userEvent.keyboard('next')
    const after = withoutLists(withCaret(memo))
    if (!after.startsWith(start) || !after.endsWith(`next|${rest.at(-1)}`)) found.push(`${name}: ${after}`)
    runAction(memo, 'undo')
    runAction(memo, 'undo')
    if (withCaret(memo) !== before) found.push(`${name}, undone: ${withCaret(memo)}`)
  }
  expect(found).toEqual([])
})

test.each(['---', '$$x$$'])(
  'a block typed as %s takes the place of the line, and the next word stands below',
  async typed => {
    const memo = open('<p>|</p><p>below</p>')
    await userEvent.keyboard(`${typed}next`)
    const lines = memo.state.doc.children.map(({ textContent }) => textContent)
    expect(lines).toEqual(['', 'next', 'below'])
  },
)
