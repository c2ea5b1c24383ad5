import type { Page } from 'playwright'
import { expect, inject, test } from 'vitest'
import * as Y from 'yjs'
import { browserForTests } from '../../../../devhost/testing/browser.ts'
import type {} from '../../../../devhost/testing/startForTests.ts'
import { parseSentences } from '../transcript/cardTranscript.ts'

const browser = browserForTests('--use-fake-device-for-media-stream', '--use-fake-ui-for-media-stream')
const server = (path: string) => `${inject('hostUrl')}${path}`

/** What the page has answered to the host's recorder. */
async function answerTo(page: Page, call: string): Promise<Record<string, unknown>> {
  const entry = page.locator('.traffic li', { hasText: call }).first().locator('pre')
  return JSON.parse((await entry.textContent())!)
}

test.each([
  ['a draft', true],
  ['a meeting with a memo', false],
])('the recorder of a host gets the transcript of %s when it stops', async (_what, isDraft) => {
  const memo = `recording-${crypto.randomUUID()}`
  const page = await browser().newPage()
  await page.goto(server(`devhost/#recording/${memo}`))
  if (isDraft) await page.getByRole('button', { name: 'Draft' }).click()
  const frame = page.locator('iframe').contentFrame()
  const hasSound = page.waitForEvent('console', line => line.text().includes('onAudioChunk frame #1,'))
  await page.getByRole('button', { name: 'Record', exact: true }).click()
  await hasSound
  const say = () =>
    fetch(server(`meetings/${memo}/say`), { method: 'POST', body: JSON.stringify({ text: 'One.' }) })
  await expect
    .poll(async () => {
      await say()
      return frame.getByText('One.').count()
    })
    .toBeGreaterThan(0)
  if (isDraft) await page.getByRole('button', { name: 'Change its title' }).click()
  // A click would take the focus from the notes, and deliver them.
  await frame.getByRole('textbox', { name: 'Notes' }).fill('Bring a key')
  await page.getByRole('button', { name: 'Stop' }).dispatchEvent('click')
  const answer = await answerTo(page, 'stop')
  expect(answer.transcriptContent).toMatchObject([{ code: '102', text: 'One.' }])
  if (isDraft) {
    expect(answer).toMatchObject({ needsAudioRecovery: true, notes: { text: 'Bring a key' } })
    expect(answer.lastPcmSequence).toBeGreaterThan(0)
  } else {
    const { stateBase64 } = await (await fetch(server(`collaboration/${memo}`))).json()
    const yDoc = new Y.Doc()
    Y.applyUpdate(yDoc, Buffer.from(stateBase64, 'base64'))
    const card = yDoc.getXmlFragment('default').querySelector('aimeetingnote') as Y.XmlElement
    expect(card.getAttribute('recordingStatus')).toBe('STOPPED')
    expect(parseSentences(card.getAttribute('transcriptContent'))[0].text).toBe('One.')
  }
  await page.close()
})
