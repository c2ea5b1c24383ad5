import { afterEach, expect, onTestFinished, test, vi } from 'vitest'
import { openSharedMemo } from '../../testing/testMemo.ts'

afterEach(() => document.body.replaceChildren())

test('after the address of a memo became a card, the next words stand below it for everybody', async () => {
  const memoId = '0123456789abcdef01234567'
  const { editors, synchronise } = openSharedMemo(2, '<p>above</p><p></p>')
  const [anna, mei] = editors
  anna.commands.setTextSelection(8)
  anna.commands.insertContent(`https://orvik.com/memo/${memoId}`)
  synchronise()
  // As the server does, a moment later.
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 500 })
  onTestFinished(() => void vi.useRealTimers())
  mei.commands.command(({ tr, state }) => {
    const card = state.schema.nodes.memoLinkBlot.create({ memoId })
    return Boolean(tr.replaceWith(7, tr.doc.content.size, card))
  })
  synchronise()
  await null
  synchronise()
  mei.commands.insertContentAt(1, 'M')
  synchronise()
  anna.commands.insertContent('next words')
  synchronise()
  const lines = ['Mabove', '', 'next words']
  for (const memo of editors) expect(memo.state.doc.children.map(each => each.textContent)).toEqual(lines)
})
