import { expect, test } from 'vitest'
import { watchNearViewport } from './nearViewport.ts'

test('what is just out of sight counts as near, also in a frame with round corners', async () => {
  const { style } = window.frameElement as HTMLIFrameElement
  style.borderRadius = '12px'
  const element = document.body.appendChild(document.createElement('div'))
  element.style.cssText = 'position: absolute; top: calc(100vh + 400px); width: 10px; height: 10px'
  const isNear = await new Promise(resolve => watchNearViewport(element, resolve))
  element.remove()
  style.borderRadius = ''
  expect(isNear).toBe(true)
})
