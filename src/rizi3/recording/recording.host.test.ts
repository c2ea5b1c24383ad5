import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { type BrowserContext, chromium, type Locator, type Page } from 'playwright'
import { afterEach, beforeEach, describe, expect, inject, test } from 'vitest'
import type { MeetingUpload } from '../../../devhost/services/meetings/service.ts'
import type {} from '../../../devhost/testing/startForTests.ts'
import { launchOptions } from '../../../scripts/browser.mjs'
import { recording } from './sample.ts'

let profile: string
let context: BrowserContext

/** A browser with a microphone that beeps. Its storage outlives it. */
async function openBrowser(folder = profile): Promise<BrowserContext> {
  const options = launchOptions()
  const flags = ['--use-fake-device-for-media-stream', '--use-fake-ui-for-media-stream']
  const context = await chromium.launchPersistentContext(folder, {
    ...options,
    args: [...options.args!, ...flags],
  })
  context.setDefaultTimeout(60_000)
  await context.addInitScript(() => {
    // Tests end what the page has opened.
    const { mediaDevices } = navigator
    const open = mediaDevices?.getUserMedia.bind(mediaDevices)
    if (!open) return
    mediaDevices.getUserMedia = async wanted => {
      const stream = await open(wanted)
      Object.assign(window, { microphone: stream.getTracks()[0] })
      return stream
    }
  })
  return context
}

beforeEach(async () => {
  profile = await mkdtemp(join(tmpdir(), 'recording-'))
  context = await openBrowser()
})
afterEach(async () => {
  await context.close().catch(() => {})
  await rm(profile, { recursive: true, force: true, maxRetries: 5 })
})

interface Meeting {
  page: Page
  card: Locator
  other: Locator
}

/** A memo with a new card and a finished one. */
async function writeMemo(): Promise<string> {
  const memo = crypto.randomUUID()
  const body = JSON.stringify({ content: recording.content })
  await fetch(`${inject('hostUrl')}collaboration/${memo}/seed`, { method: 'POST', body })
  return memo
}

async function openMemo(memo: string, person = 'anna', device = context): Promise<Meeting> {
  const page = await device.newPage()
  await page.goto(`${inject('hostUrl')}devhost/#memo/${memo}/web/${person}`)
  const frame = page.locator('iframe').contentFrame()
  const [card, other] = [0, 1].map(index => frame.locator('.meeting-card').nth(index))
  await other.waitFor()
  return { page, card, other }
}

/** Begins a meeting and waits until some of it is on the device. */
async function record({ card, page }: Meeting) {
  await card.getByRole('button', { name: /Start|Continue/ }).click()
  await untilRecorded(card, 3)
  await expect.poll(() => page.frames()[1].evaluate(largestFile)).toBeGreaterThan(4000)
}

/** The sound comes late on a busy machine. Runs in the page. */
async function largestFile(): Promise<number> {
  const folders = [await (await navigator.storage.getDirectory()).getDirectoryHandle('memo-recordings')]
  let largest = 0
  for (const folder of folders)
    for await (const entry of (folder as unknown as { values(): AsyncIterable<FileSystemHandle> }).values()) {
      if (entry.kind === 'directory') folders.push(entry as FileSystemDirectoryHandle)
      else largest = Math.max(largest, (await (entry as FileSystemFileHandle).getFile()).size)
    }
  return largest
}

/** On a busy machine the card's clock skips seconds. */
async function untilRecorded(card: Locator, seconds: number) {
  const recorded = async () => Number((await card.getByRole('timer').textContent())?.replace(':', ''))
  await expect.poll(recorded).toBeGreaterThanOrEqual(seconds)
}

const uploads = async (memo: string) =>
  (await (await fetch(`${inject('hostUrl')}meetings/${memo}`)).json()) as MeetingUpload[]

const steer = (memo: string, action: string, content = {}) =>
  fetch(`${inject('hostUrl')}meetings/${memo}/${action}`, { method: 'POST', body: JSON.stringify(content) })

/** Breaks the connection of the memo itself. */
const steerLink = (memo: string, linkDown: boolean) =>
  fetch(`${inject('hostUrl')}collaboration/${memo}/conditions`, {
    method: 'POST',
    body: JSON.stringify({ linkDown }),
  })

/** What every accident must end in: the sound has arrived once, and the memo is free for the next recording. */
async function expectUploadedOnce(memo: string, { card, other }: Meeting, files = 1) {
  await expect.poll(() => uploads(memo), { timeout: 30_000 }).toHaveLength(files)
  for (const { bytes } of await uploads(memo)) expect(bytes).toBeGreaterThan(2000)
  await expect.poll(() => card.getAttribute('data-phase'), { timeout: 30_000 }).toMatch(/broken|finished/)
  await other.getByRole('button', { name: 'More actions' }).click()
  const frame = other.page().locator('iframe').contentFrame()
  await frame.getByText('Record a new meeting').click()
  expect(await other.getAttribute('data-phase')).toBe('finished')
  await frame.getByRole('dialog').getByRole('button', { name: 'Start' }).click()
  await expect.poll(() => other.getAttribute('data-phase')).toBe('recording')
  expect(await uploads(memo)).toHaveLength(files)
}

test('when the recorder leaves the page, the others see at once that nobody records', async () => {
  const memo = await writeMemo()
  const colleague = await openMemo(memo, 'mei')
  const meeting = await openMemo(memo)
  await record(meeting)
  const phase = () => colleague.card.getAttribute('data-phase')
  await expect.poll(phase).toBe('recording')
  await meeting.page.close()
  // Without a word from the recorder it takes more than a minute.
  await expect.poll(phase, { timeout: 20_000 }).toBe('broken')
})

test('of two people who start the meeting at once, one goes on, and the card has the sound of both', async () => {
  const memo = await writeMemo()
  const other = await openBrowser(join(profile, 'other'))
  const people = [await openMemo(memo), await openMemo(memo, 'mei', other)]
  await steerLink(memo, true)
  for (const person of people) await record(person)
  await steerLink(memo, false)
  const stops = people.map(({ card }) => card.getByRole('button', { name: 'Stop' }))
  const recorders = async () => (await Promise.all(stops.map(stop => stop.count()))).join()
  await expect.poll(recorders).toMatch(/^(1,0|0,1)$/)
  for (const { card } of people) expect(await card.getAttribute('data-phase')).toBe('recording')
  await stops[(await recorders()).startsWith('1') ? 0 : 1].click()
  for (const { card } of people) {
    await expect.poll(() => card.getAttribute('data-phase')).toBe('finished')
    await card.getByRole('tab', { name: 'Play' }).click()
    await card.getByText('Recording 2').waitFor()
  }
  await other.close()
})

describe('a meeting is never lost', () => {
  test('when the browser is killed', async () => {
    const memo = await writeMemo()
    const meeting = await openMemo(memo)
    await record(meeting)
    const closed = new Promise(resolve => context.on('close', resolve))
    const session = await context.newCDPSession(meeting.page)
    void session.send('Browser.crash').catch(() => {})
    await closed
    context = await openBrowser()
    await expectUploadedOnce(memo, await openMemo(memo))
  })

  test('when the user leaves the page', async () => {
    const memo = await writeMemo()
    const meeting = await openMemo(memo)
    await record(meeting)
    await meeting.page.close()
    await expectUploadedOnce(memo, await openMemo(memo))
  })

  test('when its tab crashes: another one takes over', async () => {
    const memo = await writeMemo()
    const other = await openMemo(memo)
    const meeting = await openMemo(memo)
    await record(meeting)
    const session = await context.newCDPSession(meeting.page)
    void session.send('Page.crash').catch(() => {})
    await expect.poll(() => uploads(memo)).toHaveLength(1)
    await expect.poll(() => other.card.getAttribute('data-phase')).toBe('broken')
  })

  test('when the user stops offline and leaves the page: the meeting has ended', async () => {
    const memo = await writeMemo()
    const meeting = await openMemo(memo)
    await record(meeting)
    await steerLink(memo, true)
    await meeting.card.getByRole('button', { name: 'Stop' }).click()
    await expect.poll(() => meeting.card.getAttribute('data-phase')).toBe('finished')
    await meeting.page.close()
    await steerLink(memo, false)
    const again = await openMemo(memo)
    await expect.poll(() => again.card.getAttribute('data-phase')).toBe('finished')
  })

  test('when the microphone is unplugged: the user goes on with another one', async () => {
    const memo = await writeMemo()
    const meeting = await openMemo(memo)
    await record(meeting)
    await meeting.page.frames()[1].evaluate(() => {
      const { microphone } = window as unknown as { microphone: MediaStreamTrack }
      microphone.stop()
      microphone.dispatchEvent(new Event('ended'))
    })
    await meeting.card.getByText('The microphone was unplugged').waitFor()
    await meeting.card.getByRole('button', { name: 'Continue' }).click()
    await untilRecorded(meeting.card, 6)
    await meeting.card.getByRole('button', { name: 'Stop' }).click()
    await expectUploadedOnce(memo, meeting, 2)
  })

  test('when the card is deleted: with an undo it is back, and can be gone on with', async () => {
    const memo = await writeMemo()
    const meeting = await openMemo(memo)
    await record(meeting)
    const frame = meeting.page.frames()[1]
    await frame.evaluate(() => {
      const { state, view } = window.editor!
      const [heading, card] = state.doc.children
      view.dispatch(state.tr.delete(heading.nodeSize, heading.nodeSize + card.nodeSize))
    })
    await expect.poll(() => uploads(memo), { timeout: 30_000 }).toHaveLength(1)
    await frame.evaluate(() => window.editor!.commands.undo())
    await expect.poll(() => meeting.card.getAttribute('data-phase')).toBe('broken')
    await meeting.card.getByRole('tab', { name: 'Play' }).waitFor()
  })

  test('when the transcript service is gone', async () => {
    const memo = await writeMemo()
    const meeting = await openMemo(memo)
    await record(meeting)
    await steer(memo, 'close', { code: 4400 })
    await meeting.card.getByText('The live transcript is interrupted').waitFor()
    await untilRecorded(meeting.card, 5)
    await meeting.card.getByRole('button', { name: 'Stop' }).click()
    await expectUploadedOnce(memo, meeting)
    expect((await uploads(memo))[0].purpose).toBe('summary')
  })

  test('when the device is full', async () => {
    const memo = await writeMemo()
    const meeting = await openMemo(memo)
    await record(meeting)
    const failed = meeting.page.waitForEvent('console', message => message.text().includes('写入录音失败'))
    for (const worker of meeting.page.workers())
      await worker.evaluate(() => {
        const { FileSystemSyncAccessHandle: file } = globalThis as unknown as Record<
          string,
          { prototype: object }
        >
        Object.assign(file.prototype, {
          write() {
            throw new DOMException('full', 'QuotaExceededError')
          },
        })
      })
    await failed
    await untilRecorded(meeting.card, 6)
    await meeting.card.getByRole('button', { name: 'Stop' }).click()
    await expectUploadedOnce(memo, meeting)
    expect((await uploads(memo))[0].bytes).toBeGreaterThan(8000)
  })
})
