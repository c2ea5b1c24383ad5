import { expect, test, vi } from 'vitest'
import { createPictureWidget } from './createWidget.ts'

test('a released table leaves no listener in the page', () => {
  const listeners = new Set<unknown>()
  const { addEventListener, removeEventListener } = document
  vi.spyOn(document, 'addEventListener').mockImplementation((type, listener, options) => {
    listeners.add(listener)
    addEventListener.call(document, type, listener, options)
  })
  vi.spyOn(document, 'removeEventListener').mockImplementation((type, listener, options) => {
    listeners.delete(listener)
    removeEventListener.call(document, type, listener, options)
  })
  const container = document.body.appendChild(document.createElement('div'))
  const widget = createPictureWidget(container, { columns: [], records: [], width: 200, height: 100 })
  expect(listeners.size).toBeGreaterThan(0)
  widget.release()
  expect(listeners.size).toBe(0)
})
