import { pathToFileURL } from 'node:url'
import { expect, test } from 'vitest'
import { browserForTests } from '../devhost/testing/browser.ts'
import { PAGES } from './pages.ts'

const browser = browserForTests()

test.each(PAGES)('the built page %s starts from a file address', async name => {
  const page = await browser().newPage()
  const faults: string[] = []
  page.on('pageerror', error => faults.push(error.message))
  page.on('console', message => message.type() === 'error' && faults.push(message.text()))
  await page.goto(pathToFileURL(`dist/${name}.html`).href, { waitUntil: 'load' })
  await page.waitForTimeout(300)
  expect(faults).toEqual([])
  await page.close()
})
