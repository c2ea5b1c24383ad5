import { pathToFileURL } from 'node:url'
import { expect, inject, test } from 'vitest'
import { heavyMail, mails } from '../../devhost/content/mails.ts'
import { openAppPage } from '../../devhost/testing/appPage.ts'
import { browserForTests } from '../../devhost/testing/browser.ts'

const browser = browserForTests()
const hostUrl = inject('hostUrl')

test('loads each picture of a mail once, however often it is fitted', async () => {
  const { page, send, sent, close } = await openAppPage(browser(), `${hostUrl}email.html`)
  const pictures: string[] = []
  page.on('request', request => request.resourceType() === 'image' && pictures.push(request.url()))
  await send(2000, { content: heavyMail() })
  const heights = () => sent.filter(message => message.cmdId === 2009).length
  await expect.poll(heights).toBeGreaterThan(1)
  await expect.poll(() => new Set(pictures).size).toBe(200)
  expect(pictures).toHaveLength(200)
  await close()
})

test('the built page says that it is ready, shows a mail and leaves links to the app', async () => {
  const built = pathToFileURL('dist/email.html').href
  const { page, send, sent, faults, close } = await openAppPage(browser(), built)
  const ready = { cmdId: 2005, params: { code: 0, content: 'editor-v1.1 ready' } }
  await expect.poll(() => sent[0]).toMatchObject(ready)
  await send(2000, {
    content: mails['A newsletter as wide as a desk'].replaceAll('/files', `${hostUrl}files`),
  })
  await expect.poll(() => sent.at(-1)!.cmdId).toBe(2009)
  const opened = page.waitForEvent('popup')
  await page.getByText('See who will be there').tap()
  expect((await opened).url()).not.toBe(built)
  expect(page.url()).toBe(built)
  expect(faults).toEqual([])
  await close()
})
