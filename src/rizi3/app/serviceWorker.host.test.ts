import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { expect, inject, test } from 'vitest'
import { browserForTests } from '../../../devhost/testing/browser.ts'

const browser = browserForTests()
// Two hosts of one site: frames of other sites get no storage in a private window, which a test's window is.
const editor = `http://editor.orvik.localhost:${new URL(inject('hostUrl')).port}/index.html`
const workersOf = () => navigator.serviceWorker.getRegistrations().then(found => found.length)

test('the browser keeps the editor only where another host shows it in a frame', async () => {
  const page = await browser().newPage()
  await page.goto(editor)
  expect(await page.evaluate(workersOf)).toBe(0)

  const site = createServer((_request, response) =>
    response.writeHead(200, { 'content-type': 'text/html' }).end(`<iframe src="${editor}"></iframe>`),
  )
  await new Promise<void>(listening => site.listen(0, '127.0.0.1', listening))
  await page.goto(`http://app.orvik.localhost:${(site.address() as AddressInfo).port}/`)
  const frame = await (await page.locator('iframe').elementHandle())!.contentFrame()
  await expect.poll(() => frame!.evaluate(workersOf)).toBe(1)
  await page.close()
  site.close()
})
