import { expect, test } from 'vitest'
import { linkTarget } from './openLink.ts'

test.each([
  ['https://a.example/x?y=1', 'https://a.example/x?y=1'],
  [' HTTP://A.example ', 'http://a.example/'],
  ['a.example:8080/x', 'https://a.example:8080/x'],
  ['例え.jp', 'https://xn--r8jz45g.jp/'],
  ['mailto:a@b.example', 'mailto:a@b.example'],
  ['a@b.example', 'mailto:a@b.example'],
  ['tel:+49123', 'tel:+49123'],
  ['orvik://memo/1', 'orvik://memo/1'],
  ['javascript:alert(1)', null],
  ['java\nscript:alert(1)', null],
  ['\u0001javascript:alert(1)', null],
  ['data:text/html,<script>alert(1)</script>', null],
  ['file:///etc/passwd', null],
  ['blob:https://a.example/1', null],
  ['#top', null],
  ['word', null],
  ['', null],
  [undefined, null],
])('%j leads to %j', (address, target) => {
  expect(linkTarget(address)).toBe(target)
})
