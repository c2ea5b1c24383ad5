/*
 * Opens the viewer's page in a browser that poses as a phone, and loads documents through
 * `loadPdfFromUrl`, as the app does. Most tests judge the result by `canvases`: which pages hold
 * one, and how many pixels wide it is. Drawing goes on after a load has resolved, so they poll for
 * that list. Errors from the console and the page gather in `faults`, which is empty at the end of
 * a run without failures.
 */
import { pathToFileURL } from 'node:url'
import type { Page } from 'playwright'
import { beforeEach, expect, inject, test } from 'vitest'
import { browserForTests } from '../../devhost/testing/browser.ts'

// On a busy machine Chromium drops some of the smooth scrolls that keys start, on any page.
const browser = browserForTests('--disable-smooth-scrolling')
const hostUrl = inject('hostUrl')
/**
 * A page fills the width, so a plain canvas is 390 × 3 = 1170 pixels wide. The tests below count
 * on that number.
 */
const PHONE = { viewport: { width: 390, height: 844 }, deviceScaleFactor: 3, isMobile: true, hasTouch: true }

let page: Page
let faults: string[]

beforeEach(async () => {
  const context = await browser().newContext(PHONE)
  page = await context.newPage()
  faults = []
  page.on('console', message => message.type() === 'error' && faults.push(message.text()))
  page.on('pageerror', error => faults.push(error.message))
  await page.goto(`${hostUrl}pdf_viewer.html`)
  // Vitest runs a returned function after the test, which closes the context with its page and
  // workers.
  return () => context.close()
})

/**
 * Resolves when the pages are laid out, not when they are drawn. A document that can't be opened
 * resolves too, as the viewer reports the failure itself.
 */
const load = (address: string, texts?: object) =>
  page.evaluate(([url, i18n]) => window.loadPdfFromUrl(url as string, i18n as object), [
    `${hostUrl}files/${address}`,
    texts,
  ] as const)

const scrollTo = (fraction: number) =>
  page.locator('#pdf-container').evaluate((container, fraction) => {
    container.scrollTop = fraction * container.scrollHeight
  }, fraction)

/** The canvases by their page from 1, each with its width in pixels. */
const canvases = () =>
  page
    .locator('canvas')
    .evaluateAll(all =>
      all.map(each => [Number(each.parentElement!.dataset.index) + 1, (each as HTMLCanvasElement).width]),
    )

test('shows the texts that the app gave last, else its own', async () => {
  const loading = page.locator('#loading')
  const error = page.locator('#error')
  await load('missing/a.pdf')
  expect(await error.textContent()).toBe('Failed to load')
  // The markup must show up as plain characters, and the text must not be taken for HTML.
  await load('missing/a.pdf', { failed: '<b>読み込めませんでした</b>' })
  expect(await error.textContent()).toBe('<b>読み込めませんでした</b>')
  // This load doesn't settle during the test. Closing the page rejects the call, which is caught
  // here so that it fails nothing.
  void load('hanging/a.pdf').catch(() => {})
  await expect.poll(() => loading.isVisible()).toBe(true)
  expect(await loading.textContent()).toBe('Loading...')
  expect(await error.isVisible()).toBe(false)
  expect(faults.filter(fault => fault.startsWith('Failed to load PDF: '))).toHaveLength(2)
})

test('a document overtakes one that still opens, and leaves nothing of it', async () => {
  void load('hanging/a.pdf').catch(() => {})
  // A worker shows that the first document is really opening before the second one overtakes it.
  await expect.poll(() => page.workers().length).toBe(1)
  await load('pdf/letter.pdf')
  await expect.poll(canvases).toEqual([[1, 1170]])
  expect(page.workers()).toHaveLength(1)
  expect(faults).toEqual([])
})

test('holds only the pages within a screen of the view, one canvas each, however fast it is scrolled', async () => {
  await load('pdf/report.pdf')
  await expect.poll(canvases).toEqual([1, 2, 3, 4].map(number => [number, 1170]))
  await page.keyboard.press('End')
  await expect.poll(canvases).toEqual([37, 38, 39, 40].map(number => [number, 1170]))
  await page.keyboard.press('Home')
  await expect.poll(canvases).toEqual([1, 2, 3, 4].map(number => [number, 1170]))
  // Jumps through the document without waiting for any page to be drawn, so pages enter and leave
  // while their work is still under way.
  for (let step = 1; step <= 20; step++) await scrollTo(step / 20)
  await expect.poll(canvases).toEqual([37, 38, 39, 40].map(number => [number, 1170]))
  expect(faults).toEqual([])
})

test('a page that is left while its data is on the way is never drawn', async () => {
  const held: (() => void)[] = []
  await load('pdf/report.pdf')
  await expect.poll(async () => (await canvases()).length).toBe(4)
  // Held back only after the first pages are drawn, so just the ranges for the middle of the
  // document get stuck.
  await page.route('**/report.pdf', async route => {
    await new Promise<void>(release => held.push(release))
    await route.continue()
  })
  await scrollTo(0.5)
  await expect.poll(() => held.length).toBeGreaterThan(0)
  await scrollTo(0)
  for (const release of held) release()
  // Waits until the released requests are through, so late data has had its chance to draw a page
  // that was left.
  await page.unrouteAll({ behavior: 'wait' })
  await expect.poll(canvases).toEqual([1, 2, 3, 4].map(number => [number, 1170]))
  expect(faults).toEqual([])
})

test('a pinch sharpens the pages in view, tier by tier, and they fall back after it', async () => {
  await load('pdf/report.pdf')
  await expect.poll(async () => (await canvases()).length).toBe(4)
  const devtools = await page.context().newCDPSession(page)
  const pinchTo = (pageScaleFactor: number) =>
    devtools.send('Emulation.setPageScaleFactor', { pageScaleFactor })
  // Above 1.25 the tier is 2, so pages in view get 2 × 1170 = 2340 pixels, while pages drawn ahead
  // stay plain.
  await pinchTo(1.3)
  await expect.poll(canvases).toEqual([
    [1, 2340],
    [2, 2340],
    [3, 1170],
    [4, 1170],
  ])
  // Tier 3 would want 3 × 1170 = 3510, but the pixel budget ends at 2981. The view is now so small
  // that page 2 has left it and falls back to 1170.
  await pinchTo(2.6)
  await expect.poll(canvases).toEqual([
    [1, 2981],
    [2, 1170],
    [3, 1170],
    [4, 1170],
  ])
  await scrollTo(0.5)
  await expect.poll(async () => (await canvases()).filter(([, width]) => width > 1170).length).toBe(1)
  await pinchTo(1)
  await expect.poll(async () => (await canvases()).every(([, width]) => width === 1170)).toBe(true)
  expect(faults).toEqual([])
})

test('a turned phone shows the same place, as wide as the screen', async () => {
  await load('pdf/report.pdf')
  await scrollTo(0.5)
  // The pages around the middle must be there before the turn, so that there is a place to keep.
  await expect
    .poll(async () => (await canvases()).map(([number]) => number))
    .toEqual([19, 20, 21, 22, 23, 24])
  await page.setViewportSize({ width: 844, height: 390 })
  // Canvases were 1170 wide before the turn, so a width above 2000 tells that the new layout has
  // been drawn.
  await expect.poll(async () => (await canvases()).at(0)?.[1]).toBeGreaterThan(2000)
  const place = () =>
    page.locator('#pdf-container').evaluate(container => container.scrollTop / container.scrollHeight)
  await expect.poll(place).toBeCloseTo(0.5, 2)
})

// All blocks first take their height from page 1. Drawing the pages above page 9 corrects their
// heights, and the viewer must scroll along so that page 9 stays at the top.
test('pages take their own size as they are drawn, and what is read stays in place', async () => {
  await load('pdf/sizes.pdf')
  const view = page.locator('#pdf-container')
  const before = await view.evaluate(container => container.scrollHeight)
  const topOf = (number: number) =>
    page
      .locator('.page-wrapper')
      .nth(number - 1)
      .evaluate(each => each.getBoundingClientRect().top)
  await page
    .locator('.page-wrapper')
    .nth(8)
    .evaluate(each => each.scrollIntoView())
  await expect.poll(async () => (await canvases()).length).toBeGreaterThan(2)
  expect(Math.abs(await topOf(9))).toBeLessThan(2)
  // Shows that heights did change; otherwise page 9 would have stayed in place without any
  // correction.
  expect(await view.evaluate(container => container.scrollHeight)).not.toBe(before)
})

test('the built page works from a file address, with its worker and its data for text', async () => {
  // Needs a finished build in `dist`, found from the working directory. The documents still come
  // from the host.
  await page.goto(pathToFileURL('dist/pdf_viewer.html').href)
  // Waiting starts before the load, as the data file is asked for while the page is being drawn.
  const data = page.waitForResponse('**/UniJIS-UTF16-H.bcmap.js')
  await load('pdf/letter.pdf')
  expect((await data).ok()).toBe(true)
  await expect.poll(canvases).toEqual([[1, 1170]])
  expect(faults).toEqual([])
})
