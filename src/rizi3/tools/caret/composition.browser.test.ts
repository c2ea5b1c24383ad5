import { afterEach, expect, test } from 'vitest'
import { userEvent } from 'vitest/browser'
import { takeCaret, withCaret } from '../../testing/testCaret.ts'
import { openMemo } from '../../testing/testMemo.ts'

afterEach(() => document.body.replaceChildren())

const centred = (text: string) => `<p style="text-align: center">${text}</p>`

test.each([
  ['one centred paragraph', centred('|ab|'), centred('x|')],
  ['two centred paragraphs', centred('|ab') + centred('cd|'), centred('x|')],
  ['a centred paragraph and another', `${centred('|ab')}<p>cd|</p>`, centred('x|')],
])('typing over %s keeps what they share', async (_what, before, after) => {
  const memo = takeCaret(openMemo(before))
  await userEvent.keyboard('x')
  expect(withCaret(memo)).toBe(withCaret(takeCaret(openMemo(after))))
})

/** Tells the editor of an input event, as browsers do before and after they change the page. */
function input(element: HTMLElement, type: 'beforeinput' | 'input', inputType: string, data: string | null) {
  const event = new InputEvent(type, { data, bubbles: true })
  // Chromium drops the types that only WebKit sends.
  Object.defineProperty(event, 'inputType', { value: inputType })
  element.dispatchEvent(event)
}

test.each([
  ['an emptied paragraph', '', (html: string) => html],
  ['one with the composed letters', 'ni', (html: string) => html],
  ['one in a header cell', 'ni', (html: string) => `<table><tr><th>${html}</th></tr></table>`],
])('a word that WebKit puts below %s comes back into it', async (_what, left, around) => {
  const memo = takeCaret(openMemo(around(`<p>a</p>${centred('|old|')}<p>b</p>`)))
  const { dom } = memo.view
  input(dom, 'beforeinput', 'insertCompositionText', 'ni')
  input(dom, 'beforeinput', 'deleteCompositionText', null)
  const { tr: transaction, schema, selection } = memo.state
  if (left) transaction.insertText(left)
  else transaction.deleteSelection()
  const below = selection.from + left.length + 1
  transaction.insert(below, schema.nodes.paragraph.create(null, schema.text('你')))
  memo.view.dispatch(transaction)
  memo.commands.setTextSelection(below + 2)
  input(dom, 'input', 'insertFromComposition', '你')
  await expect
    .poll(() => withCaret(memo))
    .toBe(withCaret(takeCaret(openMemo(around(`<p>a</p>${centred('你|')}<p>b</p>`)))))
})
