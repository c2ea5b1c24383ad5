/*
 * Compares the older memo page, opened as on a phone, with a bare Quill editor that holds the same
 * 5,000 lines. Loading and typing run alternately on both pages and give a ratio, while reporting
 * is measured on the memo page alone, in ms. What counts is the work of the page's main thread,
 * not the time that passes, so waiting costs nothing.
 */
import type { Page } from 'playwright'
import { openMemoPhone } from '../devhost/testing/memoPhone.ts'
import { type Figure, ratio, type Stage, undisturbed } from '../scripts/measure.ts'
import { AttributePool } from '../src/memo2/changeset/attributePool.ts'
import { textToDelta } from '../src/memo2/conversion/changesetToDelta.ts'

const LINES = 5000
const pool = { numToAttrib: { 0: ['header', '2'] }, nextNum: 1 } as const

/** A memo of plain lines with a heading among them now and then. */
function longMemo() {
  let [text, attribs] = ['', '']
  for (let line = 1; line <= LINES; line++) {
    const words = `${line}. The quick brown fox jumps over the lazy dog, again and again.`
    text += `${words}\n`
    attribs +=
      line % 50 === 1 ? `+${words.length.toString(36)}*0|1+1` : `|1+${(words.length + 1).toString(36)}`
  }
  return { text, attribs }
}

/** How long the page's one thread works while something is done, in milliseconds. */
async function workOf(page: Page, act: () => Promise<unknown>): Promise<number> {
  const session = await page.context().newCDPSession(page)
  await session.send('Performance.enable')
  const worked = async () => {
    const { metrics } = await session.send('Performance.getMetrics')
    // A running total in seconds, so a figure needs the difference of two readings: 1.250 before
    // and 1.262 after make 12 ms.
    return metrics.find(metric => metric.name === 'TaskDuration')!.value * 1000
  }
  const before = await worked()
  await act()
  const after = await worked()
  await session.detach()
  return after - before
}

async function openBareEditor({ browser, hostUrl }: Stage): Promise<Page> {
  const context = await browser.newContext({ viewport: { width: 390, height: 844 } })
  const page = await context.newPage()
  const html = '<!doctype html><script type="module" src="/src/memo2/testing/bareEditor.ts"></script>'
  // Has to be in place before the page is opened, since this route supplies the HTML for that
  // address.
  await page.route('**/bare', route => route.fulfill({ contentType: 'text/html', body: html }))
  await page.goto(`${hostUrl}bare`)
  await page.waitForFunction(() => window.bare)
  // Fills window.contents without showing it. The callers pass it to setContents themselves, so
  // that loading can be measured apart from this preparation.
  await page.evaluate(
    ops => window.contents.ops.push(...ops),
    textToDelta(longMemo(), new AttributePool(pool as never)).ops,
  )
  return page
}

/**
 * Gives work that was put off time to happen: within the measurement when loading, before it when
 * typing.
 */
const settle = (page: Page) => page.waitForTimeout(700)

const padVo = { padId: 'pad', headRev: 1, baseRev: 1, atext: longMemo(), apool: pool }
const memo = { data: { id: 'memo', version: 2, padVo } }

/** The work of this page in relation to that of Quill alone, measured in turn. */
async function againstBare(ours: () => Promise<number>, bare: () => Promise<number>): Promise<number> {
  const times = { ours: [] as number[], bare: [] as number[] }
  for (let round = 0; round < 9; round++) {
    times.ours.push(await ours())
    times.bare.push(await bare())
  }
  return ratio(times.ours, times.bare)
}

async function loading(stage: Stage): Promise<number> {
  const phone = await openMemoPhone(stage.browser, stage.hostUrl)
  const bare = await openBareEditor(stage)
  return againstBare(
    () =>
      workOf(phone.page, async () => {
        await phone.command(3010, memo)
        await settle(phone.page)
      }),
    () =>
      workOf(bare, async () => {
        // With void the callback returns nothing, so the result of setContents isn't sent back out
        // of the page.
        await bare.evaluate(() => void window.bare.setContents(window.contents))
        await settle(bare)
      }),
  )
}

const TYPED = 'abcdefghij'

async function typing(stage: Stage): Promise<number> {
  const phone = await openMemoPhone(stage.browser, stage.hostUrl)
  await phone.command(3001, { model: 'edit' })
  await phone.command(3010, memo)
  const bare = await openBareEditor(stage)
  await bare.evaluate(() => void window.bare.setContents(window.contents))

  const type = async (page: Page) => {
    // Sets the caret in the middle of the memo. The click and what follows from it are over before
    // the measuring starts.
    await page
      .locator('.ql-editor p')
      .nth(LINES / 2)
      .click()
    await settle(page)
    // Over before the page reports to the app, which has a figure of its own.
    return workOf(page, () => page.keyboard.type(TYPED))
  }
  return againstBare(
    () => type(phone.page),
    () => type(bare),
  )
}

/** One report to the app, which holds the whole memo. */
async function report({ browser, hostUrl }: Stage): Promise<number> {
  const phone = await openMemoPhone(browser, hostUrl)
  await phone.command(3010, memo)
  // Otherwise what is left of loading would count towards the first report.
  await settle(phone.page)
  const times: number[] = []
  for (let round = 0; round < 9; round++) times.push(await workOf(phone.page, () => phone.command(3011)))
  return undisturbed(times)
}

export const figures: Figure[] = [
  { name: 'old-memo-typing', limit: 1.3, measure: typing },
  { name: 'old-memo-loading', limit: 1.5, measure: loading },
  { name: 'old-memo-report', limit: 16, unit: ' ms', measure: report },
]
