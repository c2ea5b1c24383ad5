import type { Frame, Page } from 'playwright'
import { expect, inject, test } from 'vitest'
import { browserForTests } from '../../devhost/testing/browser.ts'
import { randomFrom } from './testing/random.ts'

const browser = browserForTests()

/** Puts the caret at a random place of the page and writes there. */
async function write(frame: Frame, written: string, places: readonly [number, number]) {
  await frame.evaluate(([node, offset]) => {
    const root = document.querySelector<HTMLElement>('.ql-editor')!
    const walker = document.createTreeWalker(root, NodeFilter.SHOW_TEXT)
    const texts: Text[] = []
    while (walker.nextNode()) {
      if (walker.currentNode.parentElement!.isContentEditable) texts.push(walker.currentNode as Text)
    }
    const text = texts[node % texts.length]
    root.focus()
    if (text) getSelection()!.collapse(text, offset % (text.data.length + 1))
  }, places)
  await frame.page().keyboard.insertText(written)
}

const START = 'There is always some text here.'

/** Waits for a page that was just loaded to show its memo. */
const isOpen = (frame: Frame) =>
  frame.waitForFunction(() => document.title === 'Memo' && document.querySelector('.ql-editor')?.textContent)

/** Formats and insertions: nothing that takes words away. */
const COMMANDS = [3020, 3030, 3031, 3050, 3052, 3053, 3054, 3055, 3060, 3092, 3093]
const PARAMS = { index: 1, type: 1, files: [{ fileType: 5, fileName: 'plan' }] }

async function writeAtRandom(room: Page) {
  const random = randomFrom(1)
  const frames = () => room.frames().filter(frame => frame.url().includes('memo2'))
  const choose = async (side: number, name: string) => {
    await room.getByLabel('Send to').selectOption(String(side))
    await room.getByRole('button', { name, exact: true }).click()
  }
  let markers = ''
  for (let step = 0; step < 40; step++) {
    const side = random(2)
    const frame = frames()[side]
    const places = [random(50), random(50)] as const
    const event = random(14)
    if (event === 0) await choose(side, 'Go offline')
    else if (event === 1) await choose(side, 'Go online')
    else if (event === 2) {
      // The page reports when it is left, as it does in the app.
      await frame.evaluate(() => {
        document.title = 'left'
        dispatchEvent(new Event('pagehide'))
      })
      await choose(side, 'Reopen from its reports')
      await isOpen(frame)
    } else if (event < 5) {
      const message = { id: 'x', type: 0, cmdId: COMMANDS[random(COMMANDS.length)], params: PARAMS } as const
      await frame.evaluate(message => window.vesk.onMessage(message), message)
    } else {
      const marker = String.fromCodePoint(0x4e00 + step)
      markers += marker
      await write(frame, marker, places)
    }
  }
  for (const side of [0, 1]) await choose(side, 'Go online')
  return { frames: frames(), markers }
}

test('two pages write one memo through the app and the server, whatever happens on the way', async () => {
  const room = await browser().newPage({ viewport: { width: 1400, height: 900 } })
  const faults: string[] = []
  room.on('pageerror', error => faults.push(error.message))
  await room.goto(`${inject('hostUrl')}devhost/#old-memo/random`)
  for (const side of [0, 1]) await room.frameLocator('.phone').nth(side).locator('.ql-editor').waitFor()
  await write(room.frames().find(frame => frame.url().includes('memo2'))!, START, [0, 0])
  for (const frame of room.frames()) if (frame.url().includes('memo2')) await isOpen(frame)
  const { frames, markers } = await writeAtRandom(room)

  // A caret that waits to write in bold is nobody else's matter.
  const text = (frame: Frame) =>
    frame.evaluate(() => document.querySelector('.ql-editor')!.textContent!.replaceAll('\ufeff', ''))
  await expect
    .poll(async () => (await text(frames[0])) === (await text(frames[1])), { timeout: 20_000 })
    .toBe(true)
  const { atext } = await (await fetch(`${inject('hostUrl')}old-memos/random`)).json()
  for (const memo of [atext.text as string, await text(frames[0])]) {
    expect([...memo.matchAll(/[\u4e00-\u4e7f]/g)].sort().join('')).toBe(markers)
  }
  expect(faults).toEqual([])
  await room.close()
})
