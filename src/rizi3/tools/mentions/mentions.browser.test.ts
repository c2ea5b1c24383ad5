import { afterEach, beforeAll, expect, test } from 'vitest'
import { userEvent } from 'vitest/browser'
import { runAction } from '../../editing/actions.ts'
import { dragBlock } from '../../editing/drag/blockDrag.ts'
import { updateHostProps } from '../../shell/config/hostConfiguration.ts'
import { getContacts, setContacts } from '../../shell/services/contacts.ts'
import { takeCaret, withCaret } from '../../testing/testCaret.ts'
import { openMemo, openSharedMemo } from '../../testing/testMemo.ts'
import { withoutReferences } from './crossOrgInsertGuard.ts'
import { mentionMenu } from './mentionMenu.ts'
import { followSpelledContacts } from './spelledContacts.ts'

beforeAll(() => {
  setContacts([
    { id: 'anna', label: 'Anna', avatar: '' },
    { id: 'ben', label: 'Ben', avatar: '' },
  ])
  followSpelledContacts(() => {})
})
afterEach(() => {
  document.body.replaceChildren()
  mentionMenu.useStore.setState({ editor: null, items: [] })
})

const shown = () => mentionMenu.useStore.getState().items.map(({ label }) => label)

test.each([
  ['at the start', '<p>|</p>', ['Anna']],
  ['behind a blank', '<p>a |</p>', ['Anna']],
  ['behind Chinese text', '<p>请问|</p>', ['Anna']],
  ['but not in a mail address', '<p>info|</p>', []],
  ['and not in code', '<pre><code>|</code></pre>', []],
])('a typed "@" lists people %s', async (_where, content, people) => {
  takeCaret(openMemo(content))
  await userEvent.keyboard('@an')
  expect(shown()).toEqual(people)
})

test('Enter mentions the chosen person; after Escape the "@" is plain text', async () => {
  const memo = takeCaret(openMemo('<p>|</p>'))
  await userEvent.keyboard('@{ArrowDown}{Enter}x')
  expect(memo.getText()).toBe('@Ben\u00a0x')
  await userEvent.keyboard(' @an{Escape}n')
  expect(shown()).toEqual([])
  await userEvent.keyboard('{Enter}')
  expect(memo.getText({ blockSeparator: '|' })).toBe('@Ben\u00a0x @ann|')
})

test('the chosen person stays chosen when others join the list', async () => {
  const memo = takeCaret(openMemo('<p>|</p>'))
  await userEvent.keyboard('@{ArrowDown}')
  const people = getContacts()
  setContacts([{ id: 'aaron', label: 'Aaron', avatar: '' }, ...people])
  mentionMenu.refresh(memo)
  setContacts(people)
  expect(shown()).toHaveLength(3)
  await userEvent.keyboard('{Enter}')
  expect(memo.getText()).toContain('@Ben')
})

test.each([
  ['takes the place of a typed "@"', '<p>a @an|</p>', '<p>a @Cleo\u00a0|</p>'],
  ['stands at the caret behind a mail address', '<p>a@b|</p>', '<p>a@b@Cleo\u00a0|</p>'],
])('a mention from the host %s', (_what, before, after) => {
  const memo = takeCaret(openMemo(before))
  memo.commands.insertMention({ id: 'cleo', label: 'Cleo' })
  const plain = withCaret(memo)
    .replace(/<\/?span[^>]*>/g, '')
    .replaceAll('&nbsp;', '\u00a0')
  expect(plain).toBe(after)
})

test('a mention from the menu leaves a selected card alone', () => {
  const memo = openMemo('<p>a</p><hr><p>b</p>')
  memo.commands.setNodeSelection(3)
  runAction(memo, 'mention')
  expect(memo.state.doc.toString()).toBe(
    'doc(paragraph("a"), horizontalRule, paragraph("@"), paragraph("b"))',
  )
})

test('where another organisation reads along, a pasted mention is plain text', () => {
  const memo = openMemo(
    '<p>a <span data-type="mention" data-mention-id="x" data-mention-label="Cleo"></span></p>',
  )
  expect(withoutReferences(memo.state.doc.content).firstChild!.textContent).toBe('a @Cleo')
})

test('there, a mention stays one when its line is dragged elsewhere', () => {
  updateHostProps({ orgId: 'ours', torgId: 'theirs' })
  const memo = openMemo('<p><span data-type="mention" data-mention-id="x"></span></p><p>end</p>')
  dragBlock(memo.view, 0)
  const { right, bottom } = memo.view.dom.lastElementChild!.getBoundingClientRect()
  const place = { clientX: right - 5, clientY: bottom - 2, bubbles: true, cancelable: true }
  memo.view.dom.dispatchEvent(new DragEvent('drop', { dataTransfer: new DataTransfer(), ...place }))
  updateHostProps({ torgId: 'ours' })
  expect(memo.state.doc.toString()).toBe('doc(paragraph("end"), paragraph(mention))')
})

test.each(['bold', 'strike', 'highlight', 'textColor'] as const)(
  '%s over mentions, dates and formulas looks the same to everybody',
  look => {
    const atoms = ['mention', 'date', 'katex'].map(
      type => `<span data-type="${type}" data-mention-label="Ann"></span>`,
    )
    const { editors, synchronise } = openSharedMemo(2, `<p>ask ${atoms.join('')} now</p>`)
    const [anna, ben] = editors
    anna.commands.selectAll()
    runAction(anna, look, 'red')
    synchronise()
    expect(ben.getHTML()).toBe(anna.getHTML())
    expect(anna.getText()).toBe(ben.getText())
    runAction(anna, 'undo')
    expect(anna.state.doc.firstChild!.children.flatMap(({ marks }) => marks)).toEqual([])
  },
)
