import type { Frame } from 'playwright'
import { expect, inject, test } from 'vitest'
import { browserForTests } from '../../../devhost/testing/browser.ts'
import {
  openMemoWindow,
  steerServer,
  textIn,
  untilSaved,
  writeInto,
} from '../../../devhost/testing/memoWindow.ts'
import { LINE_END } from '../../common/testing/caretKeys.ts'
import { CONTAINER_GLOBAL, type Container } from '../shell/container.ts'

const browser = browserForTests()

test('a host that shows another memo gets the last words of the old one, and nothing runs together', async () => {
  const { page, frames, memo } = await openMemoWindow(browser(), 'web', 'anna')
  const [anna] = frames
  await steerServer(page, memo, 'conditions', { holdAcknowledgements: true })
  await anna.evaluate(container => {
    const { bus } = (window as unknown as Record<string, Container>)[container]
    const drafts: string[] = []
    Object.assign(window, { drafts })
    bus!.on('editor.content.changed', draft => drafts.push((draft as { localId: string }).localId))
  }, CONTAINER_GLOBAL)
  await writeInto(anna, 'first memo')
  await configure(anna, { docLocalId: `${memo}-next` })
  await expect.poll(() => textIn(anna)).toBe('')
  expect(await anna.evaluate(() => (window as unknown as { drafts: string[] }).drafts)).toEqual([memo])
  await writeInto(anna, 'second memo')
  await steerServer(page, memo, 'conditions', { holdAcknowledgements: false })
  await untilSaved(page)
  await page.close()

  for (const [name, text] of [
    [memo, 'first memo'],
    [`${memo}-next`, 'second memo'],
  ]) {
    const later = await openMemoWindow(browser(), 'web', 'mei', name)
    await expect.poll(() => textIn(later.frames[0])).toBe(text)
    await later.page.close()
  }
})

test('a memo that was opened offline connects as soon as its host is online', async () => {
  const { page, frames, memo } = await openMemoWindow(browser(), 'web', 'anna')
  const [anna] = frames
  const docLocalId = `${memo}-offline`
  await configure(anna, { docLocalId, editMode: 'offline' })
  await expect.poll(() => textIn(anna)).toBe('')
  await writeInto(anna, 'on the train')
  await configure(anna, { docLocalId, editMode: 'normal' })
  await writeInto(anna, ', at home')
  const mei = await openMemoWindow(browser(), 'web', 'mei', docLocalId)
  await expect.poll(() => textIn(mei.frames[0])).toBe('on the train, at home')
  await mei.page.close()
  await page.close()
})

test('a memo disconnects when its host goes offline, and brings along what was written until it is back', async () => {
  const { page, frames, memo } = await openMemoWindow(browser(), 'web', 'anna')
  const [anna] = frames
  await writeInto(anna, 'at home')
  await untilSaved(page)
  await configure(anna, { editMode: 'offline' })
  await page.locator('.traffic li', { hasText: '"disconnected"' }).first().waitFor()
  await writeInto(anna, ', on the train')
  const mei = await openMemoWindow(browser(), 'web', 'mei', memo)
  expect(await textIn(mei.frames[0])).toBe('at home')
  await configure(anna, { editMode: 'normal' })
  await expect.poll(() => textIn(mei.frames[0])).toBe('at home, on the train')
  await mei.page.close()
  await page.close()
})

test('the menus of a memo are at hand although the connection went before their first use', async () => {
  const { page, frames } = await openMemoWindow(browser(), 'web', 'anna')
  const [anna] = frames
  // A menu adds its style sheet once it has loaded.
  await anna.locator('//style[contains(., ".slash-command-item")]').waitFor({ state: 'attached' })
  await page.context().setOffline(true)
  await writeInto(anna, '/table')
  await anna.locator('.slash-command-item').first().waitFor()
  await page.keyboard.press('Enter')
  await anna.locator('td').nth(1).click()
  await anna.locator('[data-table-line-handle]').first().waitFor()
  // The handles, whose styles are older than the table's, don't cover its cells.
  await anna.locator('td').first().click()
  await page.close()
})

test('a caption that is being written when the memo closes offline is in the copy of the host', async () => {
  const { page, frames, memo } = await openMemoWindow(browser(), 'web', 'anna')
  const [anna] = frames
  await anna.evaluate(() =>
    window.editor!.commands.setContent([{ type: 'image', attrs: { src: 'data:,', desc: 'The mill' } }]),
  )
  await untilSaved(page)
  await configure(anna, { editMode: 'offline' })
  const caption = anna.locator('.block-caption')
  await caption.focus()
  await page.keyboard.press(LINE_END)
  await page.keyboard.type(' in May')
  const copy = anna.evaluate(
    container =>
      new Promise<string>(resolve => {
        const { bus } = (window as unknown as Record<string, Container>)[container]
        bus!.on('editor.content.changed', draft => {
          resolve((draft as { memoContentVo: { stateBase64: string } }).memoContentVo.stateBase64)
        })
      }),
    CONTAINER_GLOBAL,
  )
  await configure(anna, { route: '/blank' })
  await configure(anna, { route: '/', stateBase64: await copy, stateBase64SourceLocalId: memo })
  await expect.poll(() => caption.inputValue()).toBe('The mill in May')
  await page.close()
})

test.each([
  ['that is still on its way', { holdFirstSync: true, holdAcknowledgements: true }, 'connected'],
  ['whose server is out of reach', { linkDown: true }, 'disconnected'],
])('a memo %s says so, and invites to write only when it is empty', async (_which, conditions, status) => {
  const { page, frames, memo } = await openMemoWindow(browser(), 'web', 'anna')
  const invitation = frames[0].locator('[data-placeholder]')
  await invitation.waitFor()
  await writeInto(frames[0], 'kept')
  await untilSaved(page)
  await page.close()

  const later = await browser().newPage()
  await steerServer(later, memo, 'conditions', conditions)
  await later.goto(`${inject('hostUrl')}devhost/#memo/${memo}/web/anna`)
  const frame = later.frameLocator('iframe')
  await later.getByPlaceholder('Filter').fill('ws.status')
  await later
    .locator('.traffic li', { hasText: `"${status}"` })
    .first()
    .waitFor()
  await frame.getByRole('progressbar').waitFor()
  expect(await frame.locator('[data-placeholder]').count()).toBe(0)
  const fair = { holdFirstSync: false, holdAcknowledgements: false, linkDown: false }
  await steerServer(later, memo, 'conditions', fair)
  await frame.getByText('kept').waitFor()
  expect(await frame.getByRole('progressbar').count()).toBe(0)
  await later.close()
})

test('a click into a memo that may only be read gives it the keys', async () => {
  const { page, frames } = await openMemoWindow(browser(), 'web', 'anna')
  const [anna] = frames
  await writeInto(anna, 'to be copied')
  await page.getByRole('button', { name: 'Read-only' }).click()
  await anna.locator('.ProseMirror[contenteditable=false]').click()
  await page.keyboard.press('ControlOrMeta+a')
  await expect.poll(() => anna.evaluate(() => getSelection()!.toString())).toBe('to be copied')
  await page.close()
})

/** The host changes its configuration. */
function configure(frame: Frame, changes: Record<string, unknown>) {
  return frame.evaluate(
    ([container, changed]) => {
      const { bus, props } = (window as unknown as Record<string, Container>)[container as string]
      bus!.emit(`props:update:${props!._name}`, { ...props, ...(changed as object) })
    },
    [CONTAINER_GLOBAL, changes] as const,
  )
}
