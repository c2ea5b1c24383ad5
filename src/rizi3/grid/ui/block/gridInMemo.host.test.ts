import { expect, inject, test } from 'vitest'
import { people } from '../../../../../devhost/people.ts'
import { browserForTests } from '../../../../../devhost/testing/browser.ts'
import { openMemoWindow, textIn, untilSaved, writeInto } from '../../../../../devhost/testing/memoWindow.ts'

const browser = browserForTests()

test.each(['web', 'shadow'])('keys in a database stay there (%s)', async view => {
  const { page, frames } = await openMemoWindow(browser(), view, 'anna')
  const [frame] = frames
  const { keyboard } = page
  await writeInto(frame, 'above')
  await frame.evaluate(() => window.editor!.commands.insertGridTable())
  const memo = await textIn(frame)
  const rows = () =>
    frame.evaluate(() => {
      const { orvikGridSim } = window as unknown as { orvikGridSim: { getContent(format: string): string } }
      return orvikGridSim.getContent('text').split('\n').slice(1)
    })
  await frame.locator('.grid-canvas canvas').waitFor()
  await expect.poll(rows).toEqual(['', '', ''])

  await frame.locator('.grid-canvas').click({ position: { x: 60, y: 54 } })
  await keyboard.type('one\ntwo\n')
  await expect.poll(rows).toEqual(['one', 'two', ''])
  await keyboard.press('ArrowUp')
  await keyboard.press('Backspace')
  await expect.poll(rows).toEqual(['one', '', ''])
  // Once more than there is something to undo.
  for (let press = 0; press < 4; press++) await keyboard.press('ControlOrMeta+z')
  await expect.poll(rows).toEqual(['', '', ''])
  await keyboard.press('ControlOrMeta+Shift+z')
  await expect.poll(rows).toEqual(['one', '', ''])
  // The host's toolbar does the same, also when a cell is open.
  await keyboard.press('F2')
  for (const [name, first] of [
    ['Undo', ''],
    ['Redo', 'one'],
  ]) {
    await page.getByRole('button', { name, exact: true }).click()
    await expect.poll(rows).toEqual([first, '', ''])
  }
  await keyboard.press('ControlOrMeta+a')
  await keyboard.press('Delete')
  await expect.poll(rows).toEqual(['', '', ''])

  expect(await textIn(frame)).toBe(memo)
  expect(await frame.locator('.grid-canvas').count()).toBe(1)
  await frame.getByRole('button', { name: 'Search' }).click()
  await keyboard.press('Escape')
  expect(await frame.locator('.grid-cell-input:focus').count()).toBe(1)
  await keyboard.press('Escape')
  await keyboard.type('below')
  expect(await textIn(frame)).toBe(`${memo}below`)
  await frame.getByText('above').click()
  await frame.getByRole('button', { name: /^Options of/ }).click()
  await frame.getByRole('menuitem', { name: 'Rename' }).click()
  await frame.getByRole('textbox', { name: 'Rename' }).press('Escape')
  await keyboard.type('!')
  expect(await textIn(frame)).toContain('above!')
  await page.close()
})

test('undo takes no words from the memo while a database is grouped, and goes on in it afterwards', async () => {
  const memo = `sample${crypto.randomUUID()}`
  const { page, frames } = await openMemoWindow(browser(), 'web', 'anna')
  const [frame] = frames
  await writeInto(frame, 'above')
  await frame.evaluate(tableId => {
    window.editor!.commands.insertContent({ type: 'gridTable', attrs: { tableId } })
  }, memo)
  const words = await textIn(frame)
  const firstName = () =>
    frame.evaluate(() => {
      const { orvikGridSim } = window as unknown as { orvikGridSim?: { getContent(format: string): string } }
      return orvikGridSim?.getContent('text').split('\n')[1]?.split('\t')[0]
    })
  await expect.poll(firstName).toBe('Plan the new harbour page')
  await frame.locator('.grid-canvas').click({ position: { x: 60, y: 54 } })
  await page.keyboard.type('one\n')
  await expect.poll(firstName).toBe('one')

  await frame.getByRole('button', { name: 'Group' }).click()
  await frame.getByRole('dialog').getByRole('button', { name: 'Status' }).click()
  await frame.locator('.grid-group').first().waitFor()
  await page.keyboard.press('ControlOrMeta+z')
  await page.keyboard.press('Escape')
  await frame.getByRole('dialog').waitFor({ state: 'detached' })
  await page.keyboard.press('ControlOrMeta+z')
  await expect.poll(firstName).toBe('Plan the new harbour page')
  expect(await textIn(frame)).toBe(words)
  await page.close()
})

test('undo in the app takes back what a finger has changed last in a database, and no words of the memo', async () => {
  const memo = `sample${crypto.randomUUID()}`
  const { page, frames } = await openMemoWindow(browser(), 'iPhone', 'anna')
  const [frame] = frames
  await writeInto(frame, 'above')
  await frame.evaluate(tableId => {
    window.editor!.commands.insertContent({ type: 'gridTable', attrs: { tableId } })
  }, memo)
  const content = () =>
    frame.evaluate(() => {
      const { orvikGridSim } = window as unknown as { orvikGridSim?: { getContent(format: string): string } }
      return orvikGridSim?.getContent('text').split('\n')[1]?.split('\t').slice(0, 2)
    })
  await expect.poll(content).toEqual(['Plan the new harbour page', '陈美玲'])
  const canvas = frame.locator('.grid-canvas').first()
  const tap = (x: number, row: number) => canvas.tap({ position: { x, y: 18 + 36 * row } })
  const undo = page.getByRole('button', { name: 'Undo', exact: true })

  // The first tap shows all of a text, the second one edits it.
  await tap(60, 1)
  await frame.locator('.grid-cell-text').tap()
  await page.keyboard.type('!')
  await tap(60, 3)
  await expect.poll(content).toEqual(['Plan the new harbour page!', '陈美玲'])
  await undo.tap()
  await expect.poll(content).toEqual(['Plan the new harbour page', '陈美玲'])

  await tap(240, 1)
  await page.getByRole('dialog').getByRole('combobox').selectOption('Anna Lindqvist')
  await page.getByRole('dialog').getByRole('button', { name: 'Save' }).tap()
  await expect.poll(content).toEqual(['Plan the new harbour page', 'Anna Lindqvist'])
  await undo.tap()
  await expect.poll(content).toEqual(['Plan the new harbour page', '陈美玲'])

  // The table that was used last goes with its group.
  await frame.getByRole('button', { name: 'Group' }).tap()
  await page.getByRole('dialog').getByRole('combobox').first().selectOption('Owner')
  await page.getByRole('dialog').getByRole('button', { name: 'Apply' }).tap()
  await frame.locator('.grid-group canvas').first().waitFor()
  await tap(240, 0)
  await page.getByRole('dialog').getByRole('button', { name: 'Delete' }).tap()
  await expect.poll(content).toEqual(['Plan the new harbour page', 'Done'])
  await undo.tap()
  await expect.poll(content).toEqual(['Plan the new harbour page', '陈美玲'])
  expect(await textIn(frame)).toContain('above')
  await page.close()
})

test('letters typed beside the cells, or while the table waits for a connection, leave the database and its memo alone', async () => {
  let load = () => {}
  const loaded = new Promise<void>(resolve => {
    load = resolve
  })
  const { page, frames } = await openMemoWindow(browser(), 'web', 'anna', undefined, async page => {
    await page.route(/\/GridBlock/, async route => {
      await loaded
      await route.continue()
    })
  })
  const [frame] = frames
  await writeInto(frame, 'above')
  await page.context().setOffline(true)
  await frame.evaluate(() => window.editor!.commands.insertGridTable())
  const memo = await textIn(frame)
  await frame.getByText('The table appears once you are connected').click()
  await page.context().setOffline(false)
  await page.keyboard.type('one')
  load()
  await frame.locator('.grid-block-footer').click()
  await page.keyboard.type('two')
  expect(await textIn(frame)).toBe(memo)
  expect(await frame.locator('.grid-block').count()).toBe(1)
  await page.keyboard.press('Escape')
  await page.keyboard.type('below')
  expect(await textIn(frame)).toBe(`${memo}below`)
  await page.close()
})

test('what is being typed in a cell or a row is there when the host takes unsent edits over', async () => {
  const { page, frames } = await openMemoWindow(browser(), 'web', 'anna')
  const [frame] = frames
  const press = (name: string) => page.getByRole('button', { name }).click()
  await press('Keep unsent edits of closed pages')
  await frame.evaluate(() => window.editor!.commands.insertGridTable())
  const canvas = frame.locator('.grid-canvas')
  await canvas.locator('canvas').waitFor()
  const rows = () =>
    frame.evaluate(() => {
      const { orvikGridSim } = window as unknown as { orvikGridSim: { getContent(format: string): string } }
      return orvikGridSim.getContent('text').split('\n').slice(1)
    })
  await expect.poll(rows).toEqual(['', '', ''])

  await canvas.click({ position: { x: 60, y: 54 } })
  await page.keyboard.type('one')
  expect(await rows()).toEqual(['', '', ''])
  await press('Take unsent edits over')
  await expect.poll(rows).toEqual(['one', '', ''])

  await canvas.hover({ position: { x: 60, y: 90 } })
  await frame.getByRole('button', { name: 'Open', exact: true }).click()
  const detail = frame.getByRole('dialog')
  await detail.getByPlaceholder('Untitled').fill('two')
  await press('Take unsent edits over')
  await expect.poll(rows).toEqual(['one', 'two', ''])
  await detail.getByRole('button', { name: 'Close' }).click()
  await page.close()
})

test('a table that is refused for a while says so, also in an export, and comes back by itself', async () => {
  const { page, frames } = await openMemoWindow(browser(), 'web', 'anna')
  const [frame] = frames
  await writeInto(frame, 'above')
  await frame.evaluate(() => window.editor!.commands.insertGridTable())
  const tableId = () =>
    frame.evaluate(() => {
      const { content } = window.editor!.getJSON()
      return content?.find(({ type }) => type === 'gridTable')?.attrs?.tableId ?? ''
    })
  const table = frame.locator('.grid-canvas canvas')
  await table.waitFor()
  await expect.poll(tableId).not.toBe('')
  const setStrangers = async (strangers: string[]) => {
    const data = JSON.stringify({ strangers })
    await page.request.post(`${inject('hostUrl')}grid/${await tableId()}/conditions`, { data })
  }

  await setStrangers([people[2].userId])
  const notice = "You don't have access to this table"
  await frame.getByText(notice).waitFor()
  await page.getByRole('button', { name: 'As HTML' }).click()
  await page.frameLocator('iframe.exported').getByText(notice).waitFor()

  await setStrangers([])
  await frame.evaluate(() => document.dispatchEvent(new Event('visibilitychange')))
  await table.waitFor()
  await page.close()
})

test('readers without an account see a database as soon as it is inserted', async () => {
  const first = await openMemoWindow(browser(), 'web', 'anna')
  await writeInto(first.frames[0], 'above')
  await untilSaved(first.page)
  await first.page.close()
  const { page, frames } = await openMemoWindow(browser(), 'web', 'anna,guest', first.memo)
  const [anna, guest] = frames
  await anna.evaluate(() => window.editor!.commands.insertGridTable())
  await guest.locator('.grid-canvas canvas').waitFor()
  await page.close()
})

test.each([
  ['leaves the rows of a colleague', 'one\n', 1],
  ['takes a database back that a colleague has only seen', '', 0],
])('undoing an insertion %s', async (_what, written, left) => {
  const { page, frames, editors } = await openMemoWindow(browser(), 'web', 'anna,mei')
  const [anna, mei] = frames
  await writeInto(anna, 'above')
  await anna.evaluate(() => window.editor!.commands.insertGridTable())
  const canvas = mei.locator('.grid-canvas')
  await canvas.locator('canvas').waitFor()
  await expect.poll(() => mei.locator('.grid-block-footer').textContent()).toContain('3 rows')
  if (written) {
    await canvas.click({ position: { x: 60, y: 54 } })
    await page.keyboard.type(written)
  }
  await editors[0].focus()
  await page.keyboard.press('ControlOrMeta+z')
  await writeInto(anna, '!')
  await expect.poll(() => textIn(mei)).toContain('!')
  expect(await mei.locator('.grid-block-footer').count()).toBe(left)
  await page.close()
})
