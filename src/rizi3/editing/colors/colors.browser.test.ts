import { afterEach, expect, test } from 'vitest'
import { takeCaret, withCaret } from '../../testing/testCaret.ts'
import { openMemo } from '../../testing/testMemo.ts'
import { getSelectionMarkColor } from './getSelectionMarkColor.ts'
import { applyPendingColors, getPendingColors } from './pendingColors.ts'

afterEach(() => document.body.replaceChildren())

const red = (text: string) => `<span style="color: #ff0000">${text}</span>`

test.each([
  ['one colour', `<p>|${red('ab|')}</p>`, '#ff0000'],
  ['no colour', '<p>|ab|</p>', null],
  ['several', `<p>|${red('a')}b|</p>`, undefined],
  ['the colour at the caret', `<p>${red('a|b')}</p>`, '#ff0000'],
])('what is selected has %s', (_name, content, color) => {
  expect(getSelectionMarkColor(takeCaret(openMemo(content)), 'textStyle')).toBe(color)
})

test.each([
  ['the line around the caret', '<p>a</p><p>b|c</p>', `<p>a</p><p>${red('|bc|')}</p>`],
  ['what is selected', '<p>a|b|c</p>', `<p>a${red('|b|')}c</p>`],
])('the last colours go to %s', (_what, before, after) => {
  const memo = takeCaret(openMemo(before))
  expect(applyPendingColors(memo)).toBe(false)
  getPendingColors(memo).textColor = '#ff0000'
  expect(applyPendingColors(memo)).toBe(true)
  expect(withCaret(memo)).toBe(withCaret(takeCaret(openMemo(after))))
})

test('in an empty line they colour what is typed next, and nothing else', () => {
  const memo = takeCaret(openMemo('<p>a</p><p>|</p>'))
  Object.assign(getPendingColors(memo), { textColor: '#ff0000', highlightColor: null })
  applyPendingColors(memo)
  memo.view.dispatch(memo.state.tr.insertText('b'))
  expect(withCaret(memo)).toBe(withCaret(takeCaret(openMemo(`<p>a</p><p>${red('b|')}</p>`))))
})

test('black text can be read on a dark page, and is still black for others', () => {
  const memo = openMemo('<p><span style="color: black">a</span></p>')
  const theme = document.documentElement.dataset
  const lightness = () => {
    const shown = getComputedStyle(memo.view.dom.querySelector('span')!).color
    return Number(/oklch\(([\d.]+)/.exec(shown)![1])
  }
  theme.richkitTheme = 'light'
  expect(lightness()).toBe(0)
  theme.richkitTheme = 'dark'
  expect(lightness()).toBeGreaterThan(0.7)
  theme.richkitTheme = 'light'
  expect(memo.getHTML()).toContain('<span style="color: black;">a</span>')
})
