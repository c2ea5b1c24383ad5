import { expect, test } from 'vitest'
import { contentAs, loadMarkdown } from '../editing/content/contentAs.ts'
import { openMemo } from '../testing/testMemo.ts'

test('each block of a cell keeps its Markdown', async () => {
  await loadMarkdown()
  const steps = '<p><strong>steps</strong></p><ol><li>one</li><li>two</li></ol>'
  const editor = openMemo(`<table><tr><th>a|b</th></tr><tr><td>${steps}</td></tr></table>`)
  expect(contentAs(editor, 'markdown')).toContain('| **steps**<br>1. one<br>2. two |')
  editor.view.dom.parentElement!.remove()
})
