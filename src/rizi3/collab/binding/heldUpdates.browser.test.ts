import { afterEach, expect, test } from 'vitest'
import { userEvent } from 'vitest/browser'
import { openSharedMemo } from '../../testing/testMemo.ts'
import { holdUpdates } from './heldUpdates.ts'

afterEach(() => document.body.replaceChildren())

test('a caret that has just been moved stays there when a remote change arrives', async () => {
  const { editors, copies, synchronise } = openSharedMemo(2, '<p>one two</p>')
  const [mine, theirs] = editors
  mine.commands.focus('end')
  await expect.poll(() => mine.isFocused).toBe(true)
  theirs.commands.insertContentAt(1, 'zero ')
  // The browser tells of it later.
  getSelection()!.collapse(mine.view.dom.querySelector('p')!.firstChild, 3)
  holdUpdates(copies[0], () => {}).receive(synchronise)
  await userEvent.keyboard('!')
  expect(mine.getText()).toBe('zero one! two')
})

const column = (html: string) => `<div data-type="column">${html}</div><div data-type="columnTool"></div>`

test.each([
  ['the memo', '<p>one</p><p></p>'],
  ['a table', '<table><tr><td></td><td></td></tr></table>'],
  ['a list', '<ul><li><p></p></li><li><p></p></li></ul>'],
  ['a quote', '<blockquote><p>one</p><h1></h1></blockquote><p>two</p>'],
  ['columns', `<div data-type="columns">${column('<p></p>')}${column('<p></p>')}</div>`],
])('a caret in an empty line of %s stays there, before what a colleague types', (_name, html) => {
  const { editors, synchronise } = openSharedMemo(2, html)
  const [mine, theirs] = editors
  synchronise()
  const places: number[] = []
  mine.state.doc.descendants(({ isTextblock, content }, position) => {
    if (isTextblock && !content.size) places.push(position + 1)
  })
  for (const { commands } of editors) commands.setTextSelection(places[0])
  for (const letter of 'two') {
    theirs.commands.insertContent(letter)
    synchronise()
  }
  mine.commands.insertContent('one ')
  expect(mine.state.selection.$head.parent.textContent).toBe('one two')
})

test('what two people begin to write in one empty line at the same moment stands there once', () => {
  for (const first of [0, 1]) {
    const { editors, copies, cross, hear, synchronise, showCarets } = openSharedMemo(2, '<p data-id="a"></p>')
    const [mine, theirs] = [editors[first], editors[1 - first]]
    showCarets()
    mine.commands.insertContent('a')
    theirs.commands.insertContent('x')
    cross(copies[first], copies[1 - first])
    hear(copies[first])
    mine.commands.insertContent('b')
    synchronise()
    expect(mine.getText()).toMatch(/^(abx|xab)$/)
    mine.commands.undo()
    synchronise()
    expect(editors.map(editor => editor.getText())).toEqual(['x', 'x'])
  }
})
