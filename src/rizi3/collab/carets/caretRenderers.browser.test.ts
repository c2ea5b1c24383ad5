import type { EditorView } from '@tiptap/pm/view'
import { afterEach, expect, test } from 'vitest'
import editorStyles from '../../editing/editor.css?inline'
import { alignCaretLabels, renderCaret, renderSelection } from './caretRenderers.ts'

afterEach(() => document.body.replaceChildren())

test('a colour from elsewhere can only colour', () => {
  const color = 'red; position: fixed; inset: 0'
  expect(renderSelection({ color }).style).toBe('background-color: #ffa50033')
  expect(renderCaret({ name: 'Eve', color }).style.cssText).toBe('border-color: rgb(255, 165, 0);')
})

test.each([
  ['start', 0, 400, ''],
  ['end', 390, 400, 'right'],
  ['middle of a narrow editor', 30, 60, 'center'],
])('the name beside a caret at the %s stays inside the editor', (_where, at, width, side) => {
  const style = Object.assign(document.createElement('style'), { textContent: editorStyles })
  const editor = Object.assign(document.createElement('div'), { className: 'ProseMirror' })
  editor.style.cssText = `width: ${width}px; padding-left: ${at}px; box-sizing: border-box`
  editor.append(renderCaret({ name: 'Anna Lindqvist', color: '#2f7d4f' }))
  document.body.append(style, editor)
  alignCaretLabels({ dom: editor } as unknown as EditorView)
  const [, alignment = ''] = /align-(\w+)/.exec(editor.querySelector('div')!.className) ?? []
  expect(alignment).toBe(side)
})
