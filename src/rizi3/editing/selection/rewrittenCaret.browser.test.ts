import { afterEach, expect, test } from 'vitest'
import { cdp, userEvent } from 'vitest/browser'
import { takeCaret } from '../../testing/testCaret.ts'
import { openMemo, openSharedMemo } from '../../testing/testMemo.ts'

afterEach(() => document.body.replaceChildren())

test('the next letter stands where the caret is after a colleague has put a table above', async () => {
  const { editors, synchronise } = openSharedMemo(2, '<p></p>')
  const [mine, theirs] = editors
  await userEvent.click(mine.view.dom.querySelector('p')!)
  theirs.commands.insertContentAt(0, '<table><tr><td>b</td></tr></table>')
  synchronise()
  await userEvent.keyboard('a')
  expect(mine.state.doc.children.map(({ textContent }) => textContent)).toEqual(['b', 'a'])
})

test('a phone writes behind a formula that was inserted at the start of a line', async () => {
  const memo = takeCaret(openMemo('<p>|b</p>'))
  memo.commands.insertContent({ type: 'katex', attrs: { text: 'x' } })
  await (cdp() as unknown as { send(name: string, params: object): Promise<void> }).send('Input.insertText', {
    text: 'a',
  })
  await expect.poll(() => memo.state.doc.toString()).toBe('doc(paragraph(katex, "ab"))')
})
