import { afterEach, expect, test } from 'vitest'
import { userEvent } from 'vitest/browser'
import { takeCaret, withCaret } from '../../testing/testCaret.ts'
import { openSharedMemo } from '../../testing/testMemo.ts'

afterEach(() => document.body.replaceChildren())

const BOLD = '{ControlOrMeta>}b{/ControlOrMeta}'

test.each([
  ['on in a new line', `${BOLD}a{Enter}b`, '<p><strong>a</strong></p><p><strong>b|</strong></p>'],
  ['off in a new line', `${BOLD}a${BOLD}{Enter}b`, '<p><strong>a</strong></p><p>b|</p>'],
  ['on through an indent', `${BOLD}{Tab}a`, '<p data-indent="1"><strong>a|</strong></p>'],
  ['on in an h1', `${BOLD}{ControlOrMeta>}{Alt>}1{/Alt}{/ControlOrMeta}a`, '<h1><strong>a|</strong></h1>'],
])('bold stays switched %s', async (_what, keys, after) => {
  const memo = takeCaret(openSharedMemo(1, '<p>|</p>').editors[0])
  await userEvent.keyboard(keys)
  expect(withCaret(memo)).toBe(after)
})

test.each([
  ['on', BOLD, '<strong>b|</strong>'],
  ['off', '**a**', '<strong>a</strong>b|'],
])('bold stays switched %s while somebody else writes', async (_how, keys, after) => {
  const { editors, synchronise } = openSharedMemo(2, '<p>one</p><p>|</p>')
  const [anna, mei] = editors
  takeCaret(anna)
  await userEvent.keyboard(keys)
  mei.commands.insertContentAt(1, 'x')
  synchronise()
  await userEvent.keyboard('b')
  expect(withCaret(anna)).toBe(`<p>xone</p><p>${after}</p>`)
})
