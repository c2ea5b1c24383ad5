import { afterEach, expect, test } from 'vitest'
import { cdp, userEvent } from 'vitest/browser'
import { takeCaret } from '../../testing/testCaret.ts'
import { openMemo, openSharedMemo } from '../../testing/testMemo.ts'

afterEach(() => document.body.replaceChildren())

test.each([
  ['a table above an empty line', '<p></p>', '<table><tr><td>b</td></tr></table>', 'a'],
  ['a line above text', '<h1>c</h1>', '<p>b</p>', 'ac'],
])(
  'the next letter stands where the caret is after a colleague has put %s',
  async (_what, line, block, expected) => {
    const { editors, synchronise } = openSharedMemo(2, line)
    const [mine, theirs] = editors
    await userEvent.click(mine.view.dom.querySelector('p, h1')!, { position: { x: 1, y: 9 } })
    theirs.commands.insertContentAt(0, block)
    synchronise()
    await userEvent.keyboard('a')
    expect(mine.state.doc.children.map(({ textContent }) => textContent)).toEqual(['b', expected])
  },
)

test('a phone writes behind a formula that was inserted at the start of a line', async () => {
  const memo = takeCaret(openMemo('<p>|b</p>'))
  memo.commands.insertContent({ type: 'katex', attrs: { text: 'x' } })
  await cdp().send('Input.insertText', { text: 'a' })
  await expect.poll(() => memo.state.doc.toString()).toBe('doc(paragraph(katex, "ab"))')
})
