import { type Browser, chromium } from 'playwright'
import { afterAll, beforeAll } from 'vitest'
import { launchOptions } from '../../scripts/browser.mjs'

/** The real browser for the tests of one file: started before them, closed after them. */
export function browserForTests(...flags: string[]): () => Browser {
  let browser: Browser | undefined
  beforeAll(async () => {
    const options = launchOptions()
    browser = await chromium.launch({ ...options, args: [...options.args!, ...flags] })
    // On a busy machine a page takes its time to open.
    browser.on('context', context => context.setDefaultTimeout(60_000))
  })
  afterAll(() => browser?.close())
  return () => browser!
}
