import { afterEach, expect, test } from 'vitest'
import { takeCaret, withCaret } from '../../testing/testCaret.ts'
import { openMemo } from '../../testing/testMemo.ts'

afterEach(() => document.body.replaceChildren())

test('what the app inserts goes behind the picture whose caption has the focus', () => {
  const memo = takeCaret(openMemo('<h1>Tit|le</h1><img src="a.png"><p>below</p>'))
  const picture = memo.view.dom.querySelector('.node-image')!
  picture.appendChild(document.createElement('textarea')).focus()
  expect(withCaret(memo)).toContain('|below')
})
