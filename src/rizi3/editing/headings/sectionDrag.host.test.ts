import { expect, test } from 'vitest'
import { browserForTests } from '../../../../devhost/testing/browser.ts'
import { openMemoWindow } from '../../../../devhost/testing/memoWindow.ts'

const browser = browserForTests()

test('a folded section follows the mouse as a whole while somebody else writes in it', async () => {
  const { page, editors } = await openMemoWindow(browser(), 'web', 'anna,mei')
  const [anna, mei] = editors
  await anna.pressSequentially('## Plan\nhidden\n## Last\nend')
  const heading = anna.getByRole('heading', { name: 'Plan' })
  await heading.getByRole('button', { name: 'Fold section' }).click()
  await expect.poll(() => mei.locator('p').count()).toBe(2)

  await heading.click({ modifiers: ['Control'], position: { x: 10, y: 10 } })
  const from = (await heading.boundingBox())!
  const to = (await anna.getByText('end').boundingBox())!
  await page.mouse.move(from.x + 10, from.y + 10)
  await page.mouse.down()
  await page.mouse.move(from.x + 30, from.y + 40, { steps: 4 })
  await mei.getByText('hidden').evaluate(() => window.editor!.commands.insertContentAt(7, 'still '))
  await expect.poll(() => anna.locator('p').first().textContent()).toBe('still hidden')
  await page.mouse.move(to.x + to.width / 2, to.y + to.height - 4, { steps: 6 })
  await page.mouse.up()

  const text = () => mei.evaluate(() => window.editor!.getText({ blockSeparator: '|' }))
  await expect.poll(text).toBe('Last|end|Plan|still hidden')
  expect(await anna.getByText('still hidden').isVisible()).toBe(false)
  await page.close()
})

test('a block that is dropped on the button of a section comes below its heading', async () => {
  const { page, editors } = await openMemoWindow(browser(), 'web', 'anna')
  const [memo] = editors
  await memo.pressSequentially('# Plan\none\ntwo\nthree')
  const block = memo.getByText('two')
  await block.click({ modifiers: ['Control'], position: { x: 10, y: 10 } })
  await block.hover({ position: { x: 100, y: 10 } })
  await page.mouse.down()
  const control = (await memo.getByRole('button', { name: 'Fold section' }).boundingBox())!
  await page.mouse.move(control.x + control.width / 2, control.y + control.height / 2, { steps: 8 })
  await page.mouse.up()
  const text = () => memo.evaluate(() => window.editor!.getText({ blockSeparator: '|' }))
  await expect.poll(text).toBe('Plan|two|one|three')
  await page.close()
})

test('a folded section that is dropped below the last one stands there', async () => {
  const { page, editors } = await openMemoWindow(browser(), 'web', 'anna')
  const [memo] = editors
  await memo.pressSequentially('# A\na\n# B\nb')
  const heading = (name: string) => memo.getByRole('heading', { name })
  for (const name of 'AB') await heading(name).getByRole('button', { name: 'Fold section' }).click()
  await heading('A').click({ modifiers: ['Control'], position: { x: 10, y: 10 } })
  await page.mouse.down()
  const { x, y, height } = (await heading('B').boundingBox())!
  await page.mouse.move(x + 200, y + 3 * height, { steps: 8 })
  await page.mouse.up()
  const blocks = () => memo.evaluate(() => window.editor!.state.doc.children.map(each => each.textContent))
  await expect.poll(blocks).toEqual(['B', 'b', 'A', 'a'])
  await page.close()
})
