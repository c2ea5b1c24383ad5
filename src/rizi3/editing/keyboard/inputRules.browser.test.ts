import { Node } from '@tiptap/core'
import { afterEach, expect, test } from 'vitest'
import { userEvent } from 'vitest/browser'
import { createPageEditor } from '../../app/editor/createPageEditor.ts'
import { EditorExtensionKit } from '../../kits/documentKit.ts'
import { takeCaret, withCaret } from '../../testing/testCaret.ts'
import { openMemo } from '../../testing/testMemo.ts'

afterEach(() => document.body.replaceChildren())

test.each([
  ['・ a', '<ul><li><p>a|</p></li></ul>'],
  ['***so*** it', '<p><strong><em>so</em></strong> it|</p>'],
  ['a ___so***', '<p>a <strong><em>so</em></strong>|</p>'],
  ['***a_b***', '<p>***a_b***|</p>'],
  ['***so***{Backspace}', '<p>***so***|</p>'],
  ['$ 5', '<p>$ 5|</p>'],
])('typing "%s"', async (keys, after) => {
  const memo = takeCaret(openMemo('<p>|</p>'))
  await userEvent.keyboard(keys)
  expect(withCaret(memo)).toBe(after)
})

test('dollar signs at the beginning of a line make formulas, where a memo has them', async () => {
  const made: string[] = []
  const command = (name: string) => () => () => Boolean(made.push(name))
  const Formula = Node.create({
    name: 'katexBlock',
    group: 'block',
    atom: true,
    renderHTML: () => ['hr'],
    addCommands: () => ({ createBlockKatex: command('block') }) as never,
  })
  const element = document.body.appendChild(document.createElement('div'))
  const memo = createPageEditor({
    element,
    extensions: [...EditorExtensionKit(), Formula],
    content: '<p>|</p>',
  })
  takeCaret(memo)
  await userEvent.keyboard('$$ ')
  expect([made, withCaret(memo)]).toEqual([['block'], '<p>|</p>'])
})

test('selecting all in code selects the code, also where nothing can be written', async () => {
  const memo = takeCaret(openMemo('<p>a</p><pre><code>let| x</code></pre>'))
  await userEvent.keyboard('{Control>}a{/Control}')
  expect(withCaret(memo)).toContain('>|let x|</code></pre>')
  memo.commands.setTextSelection(1)
  await userEvent.keyboard('{Control>}a{/Control}')
  expect(memo.state.selection.$to.pos).toBeGreaterThanOrEqual(memo.state.doc.content.size - 1)
})
