import type { Page } from 'playwright'
import { expect, inject, test } from 'vitest'
import { browserForTests } from '../testing/browser.ts'

const browser = browserForTests()

const HOSTS = ['App on iOS', 'App on Android', 'Container', 'Container with a shadow root']

test.each(HOSTS)('%s and page understand each other', async host => {
  const page = await browser().newPage()
  await page.goto(`${inject('hostUrl')}#host-side`)
  await press(page, '日本語')
  await press(page, host)
  expect(await page.getByRole('button', { pressed: true }).allTextContents()).toEqual([host, '日本語'])
  await shows(page, 'Text', /要約/)
  await press(page, '中文')
  await shows(page, 'Text', /无法/)
  await shows(page, 'Memo', /^first-memo$/)
  await shows(page, 'Person', /^陈美玲$/)

  await press(page, 'Open another memo')
  await shows(page, 'Memo', /^second-memo$/)
  await press(page, 'Make a heading')
  await shows(page, 'Command', /^{"commandId":"editor.block.heading","payload":{"level":2}}$/)

  await press(page, 'Push a token')
  await shows(page, 'Token', /^dev-haruto-/)
  await page.getByLabel('Content as JSON').fill('{ "token": "by hand" }')
  await press(page, 'Send')
  await shows(page, 'Token', /^by hand$/)
  await inFrame(page).getByRole('button', { name: 'Renew the token' }).click()
  await shows(page, 'Token', /^dev-mei-/)
  await inFrame(page).getByRole('button', { name: 'Ask the server' }).click()
  await shows(page, 'Answer', /"code":404/)
  await inFrame(page).getByRole('button', { name: 'Show a toast' }).click()
  await page.locator('.to-app', { hasText: 'editor.show.toast' }).waitFor()
  await page.close()
})

const inFrame = (page: Page) => page.frameLocator('iframe')

const press = (page: Page, name: string) => page.getByRole('button', { name, exact: true }).click()

async function shows(page: Page, fact: string, text: RegExp) {
  const place = inFrame(page).locator(`[data-fact="${fact}"]`)
  await place.filter({ hasText: text }).waitFor()
}
