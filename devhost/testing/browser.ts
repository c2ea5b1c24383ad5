import { type Browser, chromium } from 'playwright'
import { afterAll, beforeAll } from 'vitest'
import { launchOptions } from '../../scripts/browser.mjs'

/** The real browser for the tests of one file: started before them, closed after them. */
export function browserForTests(): () => Browser {
  let browser: Browser | undefined
  beforeAll(async () => {
    browser = await chromium.launch(launchOptions())
  })
  afterAll(() => browser?.close())
  return () => browser!
}
