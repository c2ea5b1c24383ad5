import { expect, test } from 'vitest'
import { browserForTests } from '../../../../devhost/testing/browser.ts'
import {
  openMemoWindow,
  steerServer,
  textIn,
  untilSaved,
  writeInto,
} from '../../../../devhost/testing/memoWindow.ts'
import type { PresenceUser } from './presenceUsers.ts'

const browser = browserForTests()

test.each(['web', 'Android'])(
  'somebody without an account follows a public memo until access ends (%s)',
  async view => {
    const draft = await openMemoWindow(browser(), view, 'anna')
    await writeInto(draft.frames[0], 'For all')
    await untilSaved(draft.page)
    await draft.page.close()

    const { page, frames, memo } = await openMemoWindow(browser(), view, 'anna,guest', draft.memo)
    const [anna, guest] = frames
    /** What a person's page told the host, newest first. */
    const told = async (event: string) => {
      await page.getByPlaceholder('Filter').fill(event)
      const reports = await page.locator('.traffic li:not([hidden]) pre').allTextContents()
      return reports.map(text => JSON.parse(text))
    }
    const peopleSeen = async (reader: string) =>
      (await told(`${reader}: editor.collab.presence`)).map(({ users }) => users.map(nameOf).join())
    const nameOf = (user: PresenceUser) => (user.anonymous ? 'a guest' : user.name)

    await writeInto(anna, ' of you')
    await guest.getByText('For all of you').waitFor()
    await expect.poll(() => peopleSeen('anna')).toEqual(['a guest', ''])
    await expect.poll(() => peopleSeen('guest')).toEqual(['Anna Lindqvist', ''])
    await steerServer(page, memo, 'conditions', { publicAccessRevoked: true })
    await expect
      .poll(() => told('guest: editor.public.memo.event'))
      .toEqual([expect.objectContaining({ type: 'memo:access_revoked', memoId: `server-${memo}` })])
    expect(await peopleSeen('guest')).toEqual(['', 'Anna Lindqvist', ''])
    await expect.poll(() => peopleSeen('anna')).toEqual(['', 'a guest', ''])
    await writeInto(anna, ' no more')
    await expect.poll(() => textIn(anna)).toBe('For all of you no more')
    expect(await guest.locator('.ProseMirror').innerText()).toBe('For all of you')
    await page.close()
  },
)
