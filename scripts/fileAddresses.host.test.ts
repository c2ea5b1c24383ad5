import { readFileSync } from 'node:fs'
import { fileURLToPath, pathToFileURL } from 'node:url'
import type { Page } from 'playwright'
import { parseAst } from 'vite'
import { expect, inject, test } from 'vitest'
import { samples } from '../devhost/content/samples.ts'
import { newToken, people } from '../devhost/people.ts'
import { makePdf } from '../devhost/services/files/makePdf.ts'
import { type AppPage, openAppPage } from '../devhost/testing/appPage.ts'
import { browserForTests } from '../devhost/testing/browser.ts'
import { beOldWebView } from '../devhost/testing/oldWebView.ts'
import type { PageName } from './pages.ts'

const browser = browserForTests()

const pages: [page: PageName, started: string][] = [
  ['index', 'document.querySelector(".ProseMirror")'],
  ['memo2', 'document.querySelector(".ql-editor")'],
  ['rich_note', 'window.RE'],
  ['email', 'document.querySelector("#root > *")'],
  ['pdf_viewer', 'window.loadPdfFromUrl'],
]

test.each(pages)(
  'the built page %s starts from a file address and needs no network',
  async (name, started) => {
    // No server names the encoding there.
    expect(readFileSync(`dist/${name}.html`, 'latin1').slice(0, 1024)).toContain('<meta charset="utf-8"')
    const { page, send, faults, close } = await openAppPage(browser(), 'about:blank')
    page.on('request', request => {
      if (!/^(file|data|blob):/.test(request.url())) faults.push(`loaded ${request.url()}`)
    })
    await start(page, send, name, started)
    expect(faults).toEqual([])
    await close()
  },
)

test.each(pages)('the built page %s starts in the oldest web view', async (name, started) => {
  const { page, send, faults, close } = await openAppPage(browser(), 'about:blank')
  const scripts: string[] = []
  page.on('request', request => request.url().endsWith('.js') && scripts.push(fileURLToPath(request.url())))
  await page.addInitScript(beOldWebView)
  await start(page, send, name, started)
  if (name === 'pdf_viewer') {
    const file = makePdf({ title: 'Letter', pages: 1, lines: [] }).toString('base64')
    await page.evaluate(url => window.loadPdfFromUrl(url), `data:application/pdf;base64,${file}`)
    await page.waitForSelector('canvas')
  }
  expect(faults).toEqual([])
  await close()
  expectNoLookBehinds(scripts)
})

test('the built editor shows every block in the oldest web view', async () => {
  const { page, send, faults, close } = await openAppPage(browser(), 'about:blank', {
    // What is fulfilled here counts as a page of the internet.
    permissions: ['local-network-access'],
  })
  await page.addInitScript(beOldWebView)
  // At the address of the development host, which answers what the blocks ask.
  const address = `${inject('hostUrl')}built/`
  const loaded = new Set<string>()
  await page.route(`${address}**`, route => {
    const path = `dist/${route.request().url().slice(address.length)}`
    loaded.add(path)
    return route.fulfill({ path })
  })
  const content = samples.flatMap(sample => sample.content)
  const seed = { method: 'POST', body: JSON.stringify({ content }) }
  await fetch(`${inject('hostUrl')}collaboration/sample-old-web-view/seed`, seed)
  await page.goto(`${address}index.html`)
  await configure(send, 'sample-old-web-view')
  await page.locator('.ProseMirror h1').first().waitFor()
  await expect
    .poll(
      () =>
        page.evaluate(() => {
          window.scrollBy(0, 400)
          const isAtEnd = window.scrollY + window.innerHeight >= document.documentElement.scrollHeight - 1
          return isAtEnd && !document.querySelector('.ProseMirror [aria-busy="true"]')
        }),
      { timeout: 60_000, interval: 200 },
    )
    .toBe(true)
  await page.locator('.node-codeDiagram').scrollIntoViewIfNeeded()
  await page.locator('.node-codeDiagram svg g.node').first().waitFor()
  expect(faults).toEqual([])
  await close()
  expectNoLookBehinds([...loaded].filter(path => path.endsWith('.js')))
})

async function start(page: Page, send: AppPage['send'], name: PageName, started: string) {
  await page.goto(pathToFileURL(`dist/${name}.html`).href)
  if (name === 'index') await configure(send, 'from-a-file')
  await page.waitForFunction(started)
}

function configure(send: AppPage['send'], docLocalId: string) {
  const wsUrl = `${inject('hostUrl').replace('http', 'ws')}collaboration`
  return send('editor.config', { docLocalId, token: newToken(people[0]), wsUrl })
}

/** A literal fails before anything runs, which no script in the page can imitate. */
function expectNoLookBehinds(scripts: readonly string[]) {
  for (const script of scripts) expect(lookBehindsIn(readFileSync(script, 'utf8')), script).toEqual([])
}

function lookBehindsIn(code: string): string[] {
  const found: string[] = []
  JSON.stringify(parseAst(code), (_key, value) => {
    if (value?.regex && /\(\?<[=!]/.test(value.regex.pattern)) found.push(value.regex.pattern)
    return typeof value === 'bigint' ? String(value) : value
  })
  return found
}
