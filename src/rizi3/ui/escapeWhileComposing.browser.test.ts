import { expect, test } from 'vitest'
import { leaveEscapeToInputMethod } from './escapeWhileComposing.ts'

test.each([
  ['nothing of the Escape that cancels a composed word', { isComposing: true }, []],
  ['nothing of it in WebKit', { keyCode: 229 }, []],
  ['of every other Escape', { keyCode: 27 }, ['Escape']],
])('fields hear %s', (_what, details, expected) => {
  leaveEscapeToInputMethod()
  const field = document.body.appendChild(document.createElement('input'))
  const heard: string[] = []
  field.addEventListener('keydown', ({ key }) => void heard.push(key))
  field.dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape', bubbles: true, ...details }))
  expect(heard).toEqual(expected)
  field.remove()
})
