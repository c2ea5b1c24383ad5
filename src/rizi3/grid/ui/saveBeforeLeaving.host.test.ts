import { expect, inject, test } from 'vitest'
import { browserForTests } from '../../../../devhost/testing/browser.ts'

const browser = browserForTests()

test('half-written text survives a reload: the browser asks, and only until the text is stored', async () => {
  const page = await browser().newPage({ viewport: { width: 1280, height: 800 } })
  const table = page.frameLocator('iframe')
  const shown = () =>
    table.locator('body').evaluate(() => {
      const { grid } = window as unknown as { grid: { shownText(): string } }
      return grid.shownText().split('\n').slice(1)
    })
  await page.goto(`${inject('hostUrl')}devhost/#table/${crypto.randomUUID()}/anna`)
  await table.locator('.grid-canvas canvas').waitFor()
  await table.getByRole('button', { name: 'New row', exact: true }).first().click()
  await page.keyboard.type('half')
  expect(await shown()).toEqual([''])

  const asking = page.waitForEvent('dialog')
  // The answer to the question decides whether the page reloads, so nothing may wait for that.
  await page.evaluate(() => void setTimeout(() => location.reload()))
  const question = await asking
  expect(question.type()).toBe('beforeunload')
  await question.dismiss()
  await expect.poll(shown).toEqual(['half'])
  await page.keyboard.type(' and more\n')
  await expect.poll(shown).toEqual(['half and more'])
  await table.getByText('Everything is saved').waitFor()

  const questions: string[] = []
  page.on('dialog', dialog => {
    questions.push(dialog.type())
    void dialog.accept()
  })
  await page.reload()
  await expect.poll(shown).toEqual(['half and more'])
  expect(questions).toEqual([])
  await page.close()
})

test('the browser asks while pasted rows are on their way', async () => {
  const page = await browser().newPage({ viewport: { width: 1280, height: 800 } })
  const table = page.frameLocator('iframe')
  const id = crypto.randomUUID()
  await page.goto(`${inject('hostUrl')}devhost/#table/${id}/anna`)
  await table.locator('.grid-canvas canvas').waitFor()
  await table.getByRole('button', { name: 'New row', exact: true }).first().click()
  await table.getByText('Everything is saved').waitFor()

  const data = JSON.stringify({ holdAnswers: true })
  await page.request.post(`${inject('hostUrl')}grid/${id}/conditions`, { data })
  await table.locator('.grid-cell-input').evaluate(input => {
    const clipboardData = new DataTransfer()
    clipboardData.setData('text/plain', 'one\ntwo\nthree')
    input.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true }))
  })
  await table.getByText(/unsent/).waitFor()
  const asking = page.waitForEvent('dialog')
  await page.evaluate(() => void setTimeout(() => location.reload()))
  const question = await asking
  expect(question.type()).toBe('beforeunload')
  await question.dismiss()
  await page.close()
})
