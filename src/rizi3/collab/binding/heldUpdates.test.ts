import type { EditorView } from '@tiptap/pm/view'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import * as Y from 'yjs'
import { holdUpdates, registerForComposition } from './heldUpdates.ts'

let frames: (() => void)[]
let yDoc: Y.Doc
let held: ReturnType<typeof holdUpdates>
/** The text after each change. */
let drawn: string[]
/** Tells of the next letter of a colleague. */
let type: (letter: string) => void

beforeEach(() => {
  vi.useFakeTimers()
  frames = []
  vi.stubGlobal('document', { hidden: false })
  vi.stubGlobal('requestAnimationFrame', (draw: () => void) => frames.push(draw))
  yDoc = new Y.Doc()
  held = holdUpdates(yDoc, update => Y.applyUpdate(yDoc, update))
  drawn = []
  const text = yDoc.getText()
  text.observe(() => drawn.push(text.toString()))
  const theirs = new Y.Doc()
  theirs.on('update', update => held.add(update))
  type = letter => theirs.getText().insert(theirs.getText().length, letter)
})

afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllGlobals()
  vi.restoreAllMocks()
})

const nextFrame = () => {
  for (const draw of frames.splice(0)) draw()
}

test.each([
  ['with the next frame', nextFrame],
  ['soon where a page that is put out of sight gets no frame', () => vi.advanceTimersByTime(50)],
  ['before another message', () => held.receive(() => drawn.push('message'))],
  ['when the connection ends', () => held.end()],
])('letters are drawn at once, %s', (_when, pass) => {
  for (const letter of 'abc') type(letter)
  expect(drawn).toEqual([])
  pass()
  expect(drawn[0]).toBe('abc')
  type('d')
  nextFrame()
  expect(drawn.at(-1)).toBe('abcd')
})

test('a hidden page waits for no frame', () => {
  vi.stubGlobal('document', { hidden: true })
  for (const letter of 'ab') type(letter)
  expect(drawn).toEqual(['a', 'ab'])
})

test('after a composition, everything is received in its order, also where some of it fails', () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  const view = { composing: true, domObserver: { flush() {} } }
  registerForComposition(yDoc).spec.view!(view as unknown as EditorView)
  for (const letter of 'ab') type(letter)
  held.receive(() => {
    drawn.push('message')
    throw new Error('nobody understands it')
  })
  for (const letter of 'cd') type(letter)
  nextFrame()
  vi.advanceTimersByTime(1000)
  expect(drawn).toEqual([])
  view.composing = false
  vi.advanceTimersByTime(50)
  expect(drawn).toEqual(['ab', 'message', 'abcd'])
})
