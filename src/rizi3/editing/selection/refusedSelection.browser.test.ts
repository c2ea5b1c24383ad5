import { afterEach, expect, test, vi } from 'vitest'
import { openSharedMemo } from '../../testing/testMemo.ts'

afterEach(() => {
  vi.restoreAllMocks()
  document.body.replaceChildren()
})

test('a change is shared although the browser refuses the selection after it', () => {
  const { editors, synchronise } = openSharedMemo(2, '<p>one</p>')
  const [mine, theirs] = editors
  mine.view.focus()
  vi.spyOn(Selection.prototype, 'extend').mockImplementation(() => {
    throw new DOMException("This Selection object doesn't have any Ranges.", 'InvalidStateError')
  })
  mine.chain().insertContentAt(4, ' two').setTextSelection({ from: 1, to: 8 }).run()
  synchronise()
  expect(Selection.prototype.extend).toHaveBeenCalled()
  expect(theirs.getText()).toContain('one two')
})
