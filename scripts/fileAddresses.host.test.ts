/*
 * Loads the built pages from `dist` in a real browser, from their file addresses or, for the
 * editor with content, through a route that answers the host's `built/` address with files of
 * `dist`. Every page opens as `about:blank`, so that listeners and init scripts are in place
 * before the first real navigation. All tests but the one about the lost connection end by
 * comparing `faults` with an empty list. The tests of the oldest web view also gather the paths of
 * the scripts that were loaded, and parse those files for look-behinds after the page is closed.
 */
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
import { diagrams } from '../src/rizi3/blocks/diagrams/sample.ts'
import type { PageName } from './pages.ts'

const browser = browserForTests()

// What is fulfilled by a test counts as a page of the internet.
const ON_THE_WEB = { permissions: ['local-network-access'] }

/**
 * `started` is an expression that `waitForFunction` evaluates in the page until it is truthy: a
 * query gives null until its element exists, a global gives undefined until a script sets it.
 */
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
    // File, data and blob addresses pass. A request for an `https:` address is added to `faults`
    // and so fails the comparison below.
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
  // Init scripts run on later navigations, ahead of the page's own scripts, so this has to come
  // before `start`.
  await page.addInitScript(beOldWebView)
  await start(page, send, name, started)
  // The start only shows that the function exists. Drawing one page to a canvas also runs the code
  // behind it, and scripts requested on the way land in `scripts`.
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
  const app = await openAppPage(browser(), 'about:blank', ON_THE_WEB)
  const { page, faults, close } = app
  await page.addInitScript(beOldWebView)
  const loaded = await openBuiltMemo(
    app,
    samples.flatMap(sample => sample.content),
  )
  // Each poll scrolls 400 pixels, so that blocks come into view one after another, and holds only
  // at the end with no block busy. In a window of 800 and a document of 2000, the third poll
  // reaches 1200 + 800 and may pass. The spare pixel allows for fractional scroll positions.
  // Blocks that grow while loading move the end, and the polling goes on.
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
  // The polling left the page at its end, so the diagram is brought back into view before its
  // drawn nodes are awaited.
  await page.locator('.node-codeDiagram').scrollIntoViewIfNeeded()
  await page.locator('.node-codeDiagram svg g.node').first().waitFor()
  expect(faults).toEqual([])
  await close()
  expectNoLookBehinds([...loaded].filter(path => path.endsWith('.js')))
})

test('the built editor loads what it lacked without a connection as soon as that is back', async () => {
  const app = await openAppPage(browser(), 'about:blank', ON_THE_WEB)
  const { page, close } = app
  // The route reads this flag at each request. Once a file with `index-legacy` in its address has
  // arrived, further requests below `built/` are aborted, so what the editor loads later fails.
  let isConnected = true
  page.on('requestfinished', request => {
    if (/index-legacy/.test(request.url())) isConnected = false
  })
  // Only a question whether the connection is back has this method.
  const hasAsked = page.waitForRequest(request => request.method() === 'HEAD')
  await openBuiltMemo(app, diagrams.content, () => isConnected)
  // The wait was set up before the memo opened, so a question asked during opening isn't missed.
  // Then the flag alone changes: the page isn't loaded again, and the diagram has to appear by
  // itself.
  await hasAsked
  isConnected = true
  await page.locator('.node-codeDiagram svg g.node').first().waitFor()
  await close()
})

/**
 * Opens a new memo in the built editor, at the address of the development host, which answers what the blocks ask. Returns
 * the files that were loaded.
 */
async function openBuiltMemo(
  { page, send }: AppPage,
  content: readonly object[],
  isConnected = () => true,
): Promise<ReadonlySet<string>> {
  const address = `${inject('hostUrl')}built/`
  const loaded = new Set<string>()
  // The rest of the address is the path in `dist`: `built/index.html` becomes `dist/index.html`.
  // Aborted requests return early and stay out of `loaded`.
  await page.route(`${address}**`, route => {
    if (!isConnected()) return route.abort()
    const path = `dist/${route.request().url().slice(address.length)}`
    loaded.add(path)
    return route.fulfill({ path })
  })
  const memo = crypto.randomUUID()
  const seed = { method: 'POST', body: JSON.stringify({ content }) }
  // The content goes to the host before the page opens, under the same id that `configure` passes
  // on, so it is there when the editor connects.
  await fetch(`${inject('hostUrl')}collaboration/${memo}/seed`, seed)
  await page.goto(`${address}index.html`)
  await configure(send, memo)
  await page.locator('.ProseMirror h1, .ProseMirror h2').first().waitFor()
  // The route stays in force and keeps adding to this same set, so callers also see files that are
  // loaded after the return.
  return loaded
}

async function start(page: Page, send: AppPage['send'], name: PageName, started: string) {
  await page.goto(pathToFileURL(`dist/${name}.html`).href)
  // The editor gets its configuration before the wait, unlike the other pages, which are only
  // opened.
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

/**
 * Uses `JSON.stringify` as a walker: its replacer sees every node of the syntax tree, and the
 * resulting string is dropped. Only literals carry `regex`, so `/(?<=a)b/` is found, while the
 * same characters in a string or comment are not, nor is a named group such as `(?<year>`. Big
 * integers become strings, since `JSON.stringify` throws on them.
 */
function lookBehindsIn(code: string): string[] {
  const found: string[] = []
  JSON.stringify(parseAst(code), (_key, value) => {
    if (value?.regex && /\(\?<[=!]/.test(value.regex.pattern)) found.push(value.regex.pattern)
    return typeof value === 'bigint' ? String(value) : value
  })
  return found
}
