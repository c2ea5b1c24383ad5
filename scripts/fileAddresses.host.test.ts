import { readFileSync } from 'node:fs'
import { pathToFileURL } from 'node:url'
import { expect, inject, test } from 'vitest'
import { newToken, people } from '../devhost/people.ts'
import { openAppPage } from '../devhost/testing/appPage.ts'
import { browserForTests } from '../devhost/testing/browser.ts'
import type { PageName } from './pages.ts'

const browser = browserForTests()

test.each<[page: PageName, started: string]>([
  ['index', 'document.querySelector(".ProseMirror")'],
  ['memo2', 'document.querySelector(".ql-editor")'],
  ['rich_note', 'window.RE'],
  ['email', 'document.querySelector("#root > *")'],
  ['pdf_viewer', 'window.loadPdfFromUrl'],
])('the built page %s starts from a file address and needs no network for it', async (name, started) => {
  // No server names the encoding there.
  expect(readFileSync(`dist/${name}.html`, 'latin1').slice(0, 1024)).toContain('<meta charset="utf-8"')
  const { page, send, faults, close } = await openAppPage(browser(), 'about:blank')
  page.on('request', request => {
    if (!/^(file|data|blob):/.test(request.url())) faults.push(`loaded ${request.url()}`)
  })
  await page.goto(pathToFileURL(`dist/${name}.html`).href)
  if (name === 'index') {
    const wsUrl = `${inject('hostUrl').replace('http', 'ws')}collaboration`
    await send('editor.config', { docLocalId: 'from-a-file', token: newToken(people[0]), wsUrl })
  }
  await page.waitForFunction(started)
  expect(faults).toEqual([])
  await close()
})
