import { expect, test } from 'vitest'
import { contentAs, loadMarkdown } from '../editing/content/contentAs.ts'
import { copiedText } from '../editing/content/leafText.ts'
import { openMemo } from '../testing/testMemo.ts'

test('each block of a cell keeps its Markdown', async () => {
  await loadMarkdown()
  const steps = '<p><strong>steps</strong></p><ol><li>one</li><li>two</li></ol>'
  const editor = openMemo(`<table><tr><th>a|b</th></tr><tr><td>${steps}</td></tr></table>`)
  expect(contentAs(editor, 'markdown')).toContain('| **steps**<br>1. one<br>2. two |')
  editor.view.dom.parentElement!.remove()
})

test('values stand under their titles and beside their names where cells are merged, as Markdown and as copied text', async () => {
  await loadMarkdown()
  const editor = openMemo(`<table>
    <tr><th rowspan="2">item</th><th colspan="2">2026</th><th>2027</th></tr>
    <tr><th>plan</th><th>spent</th><th>plan</th></tr>
    <tr><td rowspan="2">rent</td><td>1</td><td>2</td><td>3</td></tr>
    <tr><td>4</td><td>5</td><td>6</td></tr>
  </table>`)
  const rows = [
    ['item', '2026', '', '2027'],
    ['', 'plan', 'spent', 'plan'],
    ['rent', '1', '2', '3'],
    ['', '4', '5', '6'],
  ]
  expect(copiedText(editor.state.doc.content)).toBe(rows.map(cells => cells.join('\t')).join('\n'))
  const lines = contentAs(editor, 'markdown').split('\n')
  const written = lines.filter(line => /^\| [^-]/.test(line)).map(line => line.split('|').slice(1, -1))
  expect(written.map(cells => cells.map(text => text.trim()))).toEqual(rows)
  editor.view.dom.parentElement!.remove()
})

test.each([
  [
    'a column keeps a line for each row',
    '<td>a</td></tr><tr><td rowspan="2">b</td></tr><tr></tr><tr><td>c</td>',
    'a\nb\n\nc',
  ],
  ['a merged cell alone is its text', '<td colspan="3">a</td>', 'a'],
])('as text, %s', (_what, cells, expected) => {
  const editor = openMemo(`<table><tr>${cells}</tr></table>`)
  expect(copiedText(editor.state.doc.content)).toBe(expected)
  editor.view.dom.parentElement!.remove()
})
