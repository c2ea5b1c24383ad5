import type { Browser, Frame, Locator, Page } from 'playwright'
import { expect, inject } from 'vitest'
import { TEXT_END } from '../../src/common/testing/caretKeys.ts'
import type {} from './startForTests.ts'

export interface MemoWindow {
  page: Page
  memo: string
  /** Each person's page and editor, in the order of their names. */
  frames: Frame[]
  editors: Locator[]
}

/** Opens a memo, a new one unless it is named, for several people at once, and waits until they can use it. */
export async function openMemoWindow(
  browser: Browser,
  view: string,
  names: string,
  memo: string = crypto.randomUUID(),
  prepare?: (page: Page) => Promise<void>,
): Promise<MemoWindow> {
  const hasTouch = view !== 'web' && view !== 'shadow'
  const page = await browser.newPage({ viewport: { width: 1400, height: 900 }, hasTouch })
  await prepare?.(page)
  await page.goto(`${inject('hostUrl')}devhost/#memo/${memo}/${view}/${names}`)
  const frames: Frame[] = []
  for (const [at, name] of names.split(',').entries()) {
    const place = page.locator('iframe').nth(at)
    const seat = place.contentFrame()
    await seat.locator(`.ProseMirror[contenteditable=${name !== 'guest'}]`).waitFor()
    // What is written before the memo is there becomes a line of its own.
    await seat.locator('progress').waitFor({ state: 'detached' })
    frames.push((await (await place.elementHandle())!.contentFrame())!)
  }
  return { page, memo, frames, editors: frames.map(frame => frame.locator('.ProseMirror')) }
}

/** Writes at the end of the memo. */
export async function writeInto(frame: Frame, text: string): Promise<void> {
  const { keyboard } = frame.page()
  await frame.locator('.ProseMirror').focus()
  // The keys below come faster than the browser tells of a moved caret.
  await expect
    .poll(async () => {
      await keyboard.press(TEXT_END)
      return frame.evaluate(() => {
        const { doc, selection } = window.editor!.state
        return doc.textBetween(selection.head, doc.content.size)
      })
    })
    .toBe('')
  await keyboard.type(text)
}

/** Waits until the app has heard that everything is saved, for a window of one person. */
export async function untilSaved(page: Page): Promise<void> {
  const latest = page.locator('.traffic li', { hasText: 'editor.ws.status' }).first().locator('pre')
  await expect.poll(() => latest.textContent()).toContain('"saveState": "saved"')
}

/** The lines of the memo, without other people's carets. */
export function textIn(frame: Frame): Promise<string> {
  return frame.evaluate(() => {
    const lines: string[] = []
    window.editor!.state.doc.descendants(node => {
      if (node.isTextblock) lines.push(node.textContent)
    })
    return lines.join('|')
  })
}

/** Has the simulated server do something to a memo. */
export function steerServer(page: Page, memo: string, action: string, content = {}) {
  return page.request.post(`${inject('hostUrl')}collaboration/${memo}/${action}`, { data: content })
}
