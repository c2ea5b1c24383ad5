import { afterEach, expect, test } from 'vitest'
import { userEvent } from 'vitest/browser'
import { takeCaret, withCaret } from '../../testing/testCaret.ts'
import { openMemo, openSharedMemo } from '../../testing/testMemo.ts'

afterEach(() => document.body.replaceChildren())

test.each([
  ['・ a', '<ul><li><p>a|</p></li></ul>'],
  ['{ControlOrMeta>}b{/ControlOrMeta}- a', '<ul><li><p><strong>a|</strong></p></li></ul>'],
  ['{ControlOrMeta>}b{/ControlOrMeta}# a', '<h1><strong>a|</strong></h1>'],
  ['***so*** it', '<p><strong><em>so</em></strong> it|</p>'],
  ['a ___so***', '<p>a <strong><em>so</em></strong>|</p>'],
  ['***a_b***', '<p>***a_b***|</p>'],
  ['这是**重要**的，~~旧~~', '<p>这是<strong>重要</strong>的，<s>旧</s>|</p>'],
  ['“**重要**”——**急**', '<p>“<strong>重要</strong>”——<strong>急</strong>|</p>'],
  ['长*宽*高', '<p>长*宽*高|</p>'],
  ['2 * 3 * 4 == 4 * 6 == 24', '<p>2 * 3 * 4 == 4 * 6 == 24|</p>'],
  ['Name: ___ Date: ___', '<p>Name: ___ Date: ___|</p>'],
  ['***so***{Backspace}', '<p>***so***|</p>'],
])('typing "%s"', async (keys, after) => {
  const memo = takeCaret(openMemo('<p>|</p>'))
  await userEvent.keyboard(keys)
  expect(withCaret(memo)).toBe(after)
})

test.each([
  ['a line break', 'a<br>|'],
  ['a mention', '<span data-type="mention" data-mention-label="Ann"></span>|'],
  ['a formula', '<span data-type="katex" data-text="y"></span>|'],
])('signs make formulas and code right behind %s, and marks behind a line break', async (_what, line) => {
  const types = async (keys: string, signs: string) => {
    const memo = takeCaret(openMemo(`<p>${line}</p>`))
    await userEvent.keyboard(keys)
    expect(memo.getText(), keys).not.toContain(signs)
  }
  await types('$x^2$', '$')
  await types('`so`', '`')
  if (line.includes('<br>'))
    for (const sign of ['*', '**', '~~', '==', '__']) await types(`${sign}so${sign}`, sign)
})

test.each([
  ['$ ', 'katex'],
  ['$$ ', 'katexBlock'],
])('typing "%s" at the beginning of a line makes a formula of the kind %s', async (keys, type) => {
  const memo = takeCaret(openMemo('<p>|</p>'))
  await userEvent.keyboard(keys)
  expect(memo.getHTML()).toContain(`data-type="${type}"`)
})

test('selecting all in code selects the code, also where nothing can be written', async () => {
  const memo = takeCaret(openMemo('<p>a</p><pre><code>let| x</code></pre>'))
  await userEvent.keyboard('{ControlOrMeta>}a{/ControlOrMeta}')
  expect(withCaret(memo)).toContain('>|let x|</code></pre>')
  memo.commands.setTextSelection(1)
  await userEvent.keyboard('{ControlOrMeta>}a{/ControlOrMeta}')
  expect(memo.state.selection.$to.pos).toBeGreaterThanOrEqual(memo.state.doc.content.size - 1)
})

test.each(['# ', '- ', '> ', '**a**'])(
  'Backspace gives "%s" back although a colleague has written above',
  async typed => {
    const { editors, synchronise } = openSharedMemo(2, '<p>above</p><p>other</p><p>line</p>')
    const [anna, mei] = editors
    anna.commands.focus(15)
    await userEvent.keyboard(typed)
    for (const text of ['x', 'y']) {
      mei.commands.insertContentAt(1, text)
      synchronise()
    }
    await userEvent.keyboard('{Backspace}')
    synchronise()
    for (const { state } of editors)
      expect(state.doc.toString()).toBe(
        `doc(paragraph("yxabove"), paragraph("other"), paragraph("${typed}line"))`,
      )
  },
)

test('Ctrl+Z right after Backspace has given "# " back makes the heading again', async () => {
  const [memo] = openSharedMemo(1, '<p>line</p>').editors
  memo.commands.focus('start')
  await userEvent.keyboard('# {Backspace}')
  expect(memo.state.doc.toString()).toBe('doc(paragraph("# line"))')
  await userEvent.keyboard('{ControlOrMeta>}z{/ControlOrMeta}')
  expect(memo.state.doc.toString()).toBe('doc(heading("line"))')
})
