import { afterEach, expect, test } from 'vitest'
import { openMemo } from '../../testing/testMemo.ts'
import { blockAtPoint, blockToHandle } from './blockAtPoint.ts'

afterEach(() => document.body.replaceChildren())

test.each([
  ['<p>a</p><h2>x</h2>', 'heading'],
  ['<ul><li><p>a</p></li><li><p>x</p></li></ul>', 'listItem'],
  ['<ul><li><p>a</p><ol><li><p>b</p></li><li><p>x</p></li></ol></li><li><p>c</p></li></ul>', 'listItem'],
  // Without its only item, a list would keep an empty one.
  ['<ul><li><p>x</p></li></ul>', 'bulletList'],
  ['<blockquote><p>a</p><p>x</p></blockquote>', 'blockquote'],
  ['<table><tr><td><p>x</p></td></tr></table>', 'table'],
])('in %s, the handle beside "x" is that of the %s', (content, type) => {
  const { state } = openMemo(content)
  let found = -1
  state.doc.descendants((node, position) => {
    if (node.isTextblock && node.textContent === 'x') found = position
  })
  const block = blockToHandle(state.doc, found)!
  expect(block.node.type.name).toBe(type)
  expect(block.node).toBe(state.doc.nodeAt(block.position))
})

test('a point in the margin belongs to the block beside it', () => {
  const { view } = openMemo('<p>a</p><hr><p>b</p>')
  for (const element of view.dom.children) {
    const { left, top, height } = element.getBoundingClientRect()
    const block = blockAtPoint(view, left - 50, top + height / 2)
    expect(view.nodeDOM(block!.position)).toBe(element)
  }
})
