import { afterEach, expect, test } from 'vitest'
import { userEvent } from 'vitest/browser'
import { takeCaret } from '../../testing/testCaret.ts'
import { openMemo } from '../../testing/testMemo.ts'

afterEach(() => document.body.replaceChildren())

test.each([
  ['{Tab}', ['<p>a|</p>', '<p>b</p>', '<p>c</p>'], ['a', 'x', 'c']],
  ['{Tab}', ['<p>a|</p>', '<img src="/a.svg">', '<p>c</p>'], ['a', 'image x', 'c']],
  ['{Shift>}{Tab}{/Shift}', ['<p>a</p>', '<img src="/a.svg">', '<p>c|</p>'], ['a', 'image x', 'c']],
  ['{Shift>}{Tab}{/Shift}', ['<p>a|</p>', '<p>b</p>', '<p>c</p>'], ['ax', 'b', 'c']],
])(
  '%s goes into the cell beside, if there is one, and behind a picture that is alone there',
  async (keys, cells, expected) => {
    const memo = takeCaret(
      openMemo(`<table><tr>${cells.map(cell => `<td>${cell}</td>`).join('')}</tr></table>`),
    )
    await userEvent.keyboard(`${keys}x`)
    const drawn = memo.state.doc.firstChild!.firstChild!.children.map(cell =>
      cell.children.map(block => (block.isTextblock ? block.textContent : block.type.name)).join(' '),
    )
    expect(drawn).toEqual(expected)
  },
)
