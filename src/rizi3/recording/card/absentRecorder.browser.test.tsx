import { createRef } from 'react'
import { afterEach, expect, test } from 'vitest'
import { render } from 'vitest-browser-react'
import { MemoContent } from '../../app/layout/MemoContent.tsx'
import { openSharedMemo } from '../../testing/testMemo.ts'
import { isCardInterrupted } from '../block/liveness.ts'
import { SETTINGS } from '../settings.ts'

afterEach(() => document.body.replaceChildren())

test.each([
  ['a recorder who may only be offline keeps the card', 1, false],
  ['others can end a recording whose recorder never came back', 9, true],
])('%s', async (_name, hours, canEnd) => {
  const { editors, copies } = openSharedMemo(1)
  const [editor] = editors
  const recordStartTime = Date.now() - hours * 3_600_000
  const attrs = { cardId: 'a', recordingStatus: 'RECORDING', recordStartTime }
  // Nobody has been heard since.
  isCardInterrupted(copies[0], 'a', Date.now() - SETTINGS.interruptedAfter)
  editor.commands.setContent({ type: 'doc', content: [{ type: 'aiMeetingNote', attrs }] })
  await render(<MemoContent editor={editor} ref={createRef()} />)
  const button = (name: string) =>
    [...editor.view.dom.querySelectorAll<HTMLElement>('.meeting-header button')].find(
      ({ ariaLabel, textContent }) => (ariaLabel || textContent) === name,
    )
  await expect.poll(() => button('More actions')).toBeDefined()
  expect(button('Stop') !== undefined).toBe(canEnd)
  if (!canEnd) return
  button('Stop')!.click()
  await expect.poll(() => button('Continue')).toBeDefined()
  expect(editor.state.doc.firstChild!.attrs.recordingStatus).toBe('STOPPED')
})
