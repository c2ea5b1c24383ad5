import type { Page } from 'playwright'
import { expect, inject, test } from 'vitest'
import { browserForTests } from '../testing/browser.ts'

const browser = browserForTests()

const HEADING = { commandId: 'editor.block.heading', payload: { level: 2 } }

test.each<{ host: string; language: string; command: string; content: object }>([
  { host: 'App on iOS', language: '无法', command: 'editor.block.heading', content: { level: 2 } },
  { host: 'App on Android', language: '无法', command: 'editor.block.heading', content: { level: 2 } },
  { host: 'Container', language: '要約', command: 'toolbar.command.block', content: HEADING },
  {
    host: 'Container with a shadow root',
    language: '要約',
    command: 'toolbar.command.block',
    content: HEADING,
  },
])('$host and page understand each other', async ({ host, language, command, content }) => {
  const page = await browser().newPage()
  await page.goto(`${inject('hostUrl')}#host-side`)
  await press(page, host)
  await shows(page, 'Memo', /^first-memo$/)
  await shows(page, 'Person', /^陈美玲$/)
  await shows(page, 'Text', new RegExp(language))

  await press(page, 'Open another memo')
  await shows(page, 'Memo', /^second-memo$/)
  await page.getByLabel('Command').fill(command)
  await page.getByLabel('Content as JSON').fill(JSON.stringify(content))
  await press(page, 'Send')
  await shows(page, 'Command', new RegExp(`^${JSON.stringify(HEADING)}$`))
  if (!host.startsWith('App')) {
    await press(page, 'Speak Chinese (container)')
    await shows(page, 'Text', /无法/)
  }

  await press(page, 'Push a token')
  await shows(page, 'Token', /^dev-haruto-/)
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
  await expect.poll(() => place.textContent()).toMatch(text)
}
