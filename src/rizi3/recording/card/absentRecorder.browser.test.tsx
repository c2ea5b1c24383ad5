import { createRef } from 'react'
import { afterEach, expect, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { MemoContent } from '../../app/layout/MemoContent.tsx'
import { openSharedMemo } from '../../testing/testMemo.ts'
import { isCardInterrupted } from '../block/liveness.ts'
import { SETTINGS } from '../settings.ts'
import { MeetingCardControl } from './control.ts'
import { CardSummary } from './summary.ts'

afterEach(() => document.body.replaceChildren())

/** A memo with one card whose recorder is gone, and what finds a button of its header. */
async function openCard(attributes: object) {
  const { editors, copies } = openSharedMemo(1)
  const [editor] = editors
  const attrs = { cardId: 'a', ...attributes }
  // Nobody has been heard since.
  isCardInterrupted(copies[0], 'a', Date.now() - SETTINGS.interruptedAfter)
  editor.commands.setContent({ type: 'doc', content: [{ type: 'aiMeetingNote', attrs }] })
  await render(<MemoContent editor={editor} ref={createRef()} />)
  const button = (name: string) =>
    [...editor.view.dom.querySelectorAll<HTMLElement>('.meeting-header button')].find(
      ({ ariaLabel, textContent }) => (ariaLabel || textContent) === name,
    )
  await expect.poll(() => button('More actions')).toBeDefined()
  return { editor, button }
}

test.each([
  ['a recorder who may only be offline keeps the card', 1, false],
  ['others can end a recording whose recorder never came back', 9, true],
])('%s', async (_name, hours, canEnd) => {
  const recordStartTime = Date.now() - hours * 3_600_000
  const { editor, button } = await openCard({ recordingStatus: 'RECORDING', recordStartTime })
  expect(button('Stop') !== undefined).toBe(canEnd)
  if (!canEnd) return
  button('Stop')!.click()
  await expect.poll(() => button('Continue')).toBeDefined()
  expect(editor.state.doc.firstChild!.attrs.recordingStatus).toBe('STOPPED')
})

test.each([
  ['goes on at once with a summary that only the service has written', null, false],
  ['asks first if people have changed the summary', { type: 'doc', content: [{ type: 'paragraph' }] }, true],
])('a meeting that broke off %s', async (_name, summaryContentJSON, asks) => {
  const start = vi.spyOn(MeetingCardControl.prototype, 'handleStart').mockResolvedValue(true)
  const summary = { summaryContent: 'We move.', summaryContentJSON }
  const { button } = await openCard({ recordingStatus: 'STOPPED', recordStartTime: 1, ...summary })
  button('Continue')!.click()
  if (asks) {
    await expect.element(page.getByRole('dialog')).toHaveTextContent('People have changed the summary')
    expect(start).not.toHaveBeenCalled()
    await page.getByRole('dialog').getByRole('button', { name: 'Continue' }).click()
  }
  expect(start).toHaveBeenCalledOnce()
  start.mockRestore()
})

test('another summary replaces one that people have changed only when they agree', async () => {
  const retry = vi.spyOn(CardSummary.prototype, 'retrySummary').mockResolvedValue()
  const summary = { summaryContent: 'We move.', summaryContentJSON: { type: 'doc', content: [] } }
  const { button } = await openCard({ recordStartTime: 1, recordEndTime: 2, ...summary })
  const choose = async () => {
    button('More actions')!.click()
    await page.getByText('Write the summary again').click()
    await expect.element(page.getByRole('dialog')).toHaveTextContent('People have changed the summary')
  }
  await choose()
  await page.getByRole('button', { name: 'Cancel' }).click()
  expect(retry).not.toHaveBeenCalled()
  await choose()
  await page.getByRole('dialog').getByRole('button', { name: 'Write the summary again' }).click()
  expect(retry).toHaveBeenCalledOnce()
  retry.mockRestore()
})
