import { afterEach, expect, test } from 'vitest'
import { measureContentHeight } from './measureContentHeight.ts'

afterEach(() => document.body.replaceChildren())

test.each([
  ['its lowest part with the space below', '<p style="height: 30px; margin: 0 0 5px"></p>', 45],
  [
    'no toolbar that sticks out',
    '<p style="height: 30px; margin: 0"></p><i style="position: absolute; top: 90px; height: 9px"></i>',
    40,
  ],
  ['its text when that is all', 'text', 60],
])('the height of content is %s', (_what, content, height) => {
  const page = document.body.appendChild(document.createElement('div'))
  page.style.cssText = 'position: relative; padding-bottom: 10px; height: 50px; line-height: 20px'
  page.innerHTML = content
  expect(measureContentHeight(page)).toBe(height)
})
