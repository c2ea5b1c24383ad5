import type { Browser, CDPSession, Page } from 'playwright'
import type Delta from 'quill-delta'
import type { NativeMessage, NativeResult } from '../../src/bridge/messages.ts'
import { textToDelta } from '../../src/memo2/conversion/changesetToDelta.ts'
import { restoreMemoFromCache } from '../../src/memo2/sync/openPad.ts'
import { currentText } from '../../src/memo2/sync/padState.ts'

/** The page of old memos on a phone, with the test in the place of the native app. */
export interface MemoPhone {
  page: Page
  /** Sends a command; gives the answer, if one comes at once. */
  command(cmdId: number, params?: Record<string, unknown>): Promise<NativeResult | undefined>
  /** Opens a memo with these lines for editing, the caret at its end. */
  write(...lines: string[]): Promise<void>
  /** Puts files at the caret. */
  insert(...files: object[]): Promise<unknown>
  /** Pastes at the caret. */
  paste(type: string, content: string): Promise<void>
  /** Cuts what is selected; gives its HTML. */
  cut(): Promise<string>
  /** The memo as the page reports it, from which the app could open it again. */
  memo(): Promise<Delta>
  /** What the page said with this command, oldest first. */
  heard(cmdId: number): Promise<Record<string, unknown>[]>
  /** Answers the last request of the page with this command. */
  answer(cmdId: number, res: NativeResult): Promise<void>
  /** Presses a finger on a place until `hold` is through, and moves it on the way to the last place. */
  press(places: { x: number; y: number }[], hold?: () => Promise<unknown>): Promise<void>
}

declare global {
  interface Window {
    heard: NativeMessage[]
  }
}

export async function openMemoPhone(browser: Browser, hostUrl: string): Promise<MemoPhone> {
  const context = await browser.newContext({
    viewport: { width: 390, height: 844 },
    hasTouch: true,
    isMobile: true,
    userAgent: 'Mozilla/5.0 (Linux; Android 14) Mobile Orvik/1.0',
  })
  const page = await context.newPage()
  // Measurements run through a compiler that wraps the functions which it sends to the page.
  await page.addInitScript('globalThis.__name = each => each')
  await page.addInitScript(() => {
    window.heard = []
    window.android = { onMessage: text => void window.heard.push(JSON.parse(text)) }
  })
  await page.goto(`${hostUrl}memo2.html`)
  await page.waitForFunction(() => window.heard.some(message => message.cmdId === 3000))
  let touch: CDPSession | undefined

  const command: MemoPhone['command'] = (cmdId, params = {}) =>
    page.evaluate(
      ([cmdId, params]) => {
        const id = crypto.randomUUID()
        window.vesk.onMessage(JSON.stringify({ id, type: 0, cmdId, params }))
        return window.heard.find(message => message.id === id)?.res
      },
      [cmdId, params] as const,
    )
  const heard: MemoPhone['heard'] = cmdId =>
    page.evaluate(cmdId => {
      const requests = window.heard.filter(each => each.cmdId === cmdId && each.type === 0)
      return requests.map(each => each.params ?? {})
    }, cmdId)

  return {
    page,
    command,
    heard,
    async write(...lines) {
      const text = `${lines.join('\n')}\n`
      const padVo = {
        padId: 'pad',
        headRev: 3,
        baseRev: 3,
        atext: { text, attribs: `|${lines.length.toString(36)}+${text.length.toString(36)}` },
        apool: { numToAttrib: {}, nextNum: 0 },
      }
      await command(3001, { model: 'edit' })
      await command(3010, { data: { id: 'memo', version: 2, padVo } })
      await command(3003)
    },
    insert: (...files) => command(3060, { files }),
    paste: (type, content) =>
      page.evaluate(
        ([type, content]) => {
          const clipboardData = new DataTransfer()
          clipboardData.setData(type, content)
          const event = new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true })
          document.activeElement!.dispatchEvent(event)
        },
        [type, content],
      ),
    cut: () =>
      page.evaluate(() => {
        const clipboardData = new DataTransfer()
        const event = new ClipboardEvent('cut', { clipboardData, bubbles: true, cancelable: true })
        document.activeElement!.dispatchEvent(event)
        return clipboardData.getData('text/html')
      }),
    async memo() {
      await command(3011)
      const { padVo } = (await heard(3011)).at(-1)!
      const state = restoreMemoFromCache(padVo as object, '')
      return textToDelta(currentText(state), state.globalApool)
    },
    answer: (cmdId, res) =>
      page.evaluate(
        ([cmdId, res]) => {
          const request = window.heard.filter(message => message.cmdId === cmdId).at(-1)!
          window.vesk.onMessage({ id: request.id, type: 1, cmdId, res })
        },
        [cmdId, res] as const,
      ),
    async press(places, hold) {
      touch ??= await context.newCDPSession(page)
      const at = (type: 'touchStart' | 'touchMove' | 'touchEnd', touchPoints: { x: number; y: number }[]) =>
        touch!.send('Input.dispatchTouchEvent', { type, touchPoints })
      await at('touchStart', [places[0]])
      await hold?.()
      for (const place of places.slice(1)) await at('touchMove', [place])
      await at('touchEnd', [])
    },
  }
}
