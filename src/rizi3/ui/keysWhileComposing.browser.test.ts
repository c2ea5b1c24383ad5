import { expect, test, vi } from 'vitest'
import { leaveKeysToInputMethod } from './keysWhileComposing.ts'

test.each([
  ['nothing of the keys that cancel or end a composed word', { isComposing: true }, []],
  ['nothing of them in WebKit', { keyCode: 229 }, []],
  ['of all others', { keyCode: 27 }, ['Escape', 'Enter']],
  ['of all that Android’s keyboards name', { isComposing: true }, ['Escape', 'Enter'], 'Android 14'],
])('fields hear %s', (_what, details, expected, system = 'Linux') => {
  vi.spyOn(navigator, 'userAgent', 'get').mockReturnValue(system)
  leaveKeysToInputMethod()
  const field = document.body.appendChild(document.createElement('input'))
  const heard: string[] = []
  field.addEventListener(
    'keydown',
    ({ key, isComposing }) => void heard.push(isComposing ? `composing ${key}` : key),
  )
  for (const key of ['Escape', 'Enter'])
    field.dispatchEvent(new KeyboardEvent('keydown', { key, bubbles: true, ...details }))
  expect(heard).toEqual(expected)
  field.remove()
})
