import type { Browser, BrowserContextOptions, Page } from 'playwright'
import type { NativeMessage } from '../../src/bridge/messages.ts'

export interface AppPage {
  page: Page
  /** What the page sent to the app, oldest first. */
  sent: NativeMessage[]
  /** Errors of the page, thrown or logged. */
  faults: string[]
  /** Sends a command to the page, as the app does. */
  send(cmdId: number | string, params?: Record<string, unknown>): Promise<void>
  close(): Promise<void>
}

const PHONE: BrowserContextOptions = {
  viewport: { width: 390, height: 844 },
  deviceScaleFactor: 3,
  isMobile: true,
  hasTouch: true,
  userAgent: 'Mozilla/5.0 (Linux; Android 14) Mobile Orvik/1.0',
}

/** Opens a page the way the app does on a phone, with the app's end of the bridge in the test's hands. */
export async function openAppPage(
  browser: Browser,
  address: string,
  options?: BrowserContextOptions,
): Promise<AppPage> {
  const context = await browser.newContext({ ...PHONE, ...options })
  const page = await context.newPage()
  const sent: NativeMessage[] = []
  const faults: string[] = []
  page.on('console', message => message.type() === 'error' && faults.push(message.text()))
  page.on('pageerror', error => faults.push(error.message))
  await page.exposeFunction('receiveInTest', (text: string) => sent.push(JSON.parse(text)))
  await page.addInitScript(() => {
    const { receiveInTest } = window as unknown as { receiveInTest(text: string): void }
    window.android = { onMessage: receiveInTest }
  })
  await page.goto(address)
  return {
    page,
    sent,
    faults,
    send: (cmdId, params) =>
      page.evaluate(message => window.vesk.onMessage(message), {
        id: crypto.randomUUID(),
        type: 0 as const,
        cmdId,
        params,
      }),
    close: () => context.close(),
  }
}
