import type { Frame, Page } from 'playwright'
import { expect, inject, test } from 'vitest'
import { browserForTests } from '../../devhost/testing/browser.ts'
import { randomFrom } from './testing/random.ts'

const browser = browserForTests()

/** Puts the caret at a random place of the page and presses a key there. Gives the characters that went with it. */
async function press(frame: Frame, key: string, places: readonly [number, number]): Promise<string> {
  const text = () => frame.evaluate(() => document.querySelector('.ql-editor')!.textContent!)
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
  const before = await text()
  if (key === 'Backspace') await frame.page().keyboard.press(key)
  else await frame.page().keyboard.insertText(key)
  const after = new Set(await text())
  return [...before].filter(character => !after.has(character)).join('')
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
  const present = new Set<string>()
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
    } else if (event < 7) {
      for (const deleted of await press(frame, 'Backspace', places)) present.delete(deleted)
    } else {
      const marker = String.fromCodePoint(0x4e00 + step)
      present.add(marker)
      await press(frame, marker, places)
    }
  }
  for (const side of [0, 1]) await choose(side, 'Go online')
  return { frames: frames(), present }
}

test('two pages write one memo through the app and the server, whatever happens on the way', async () => {
  const room = await browser().newPage({ viewport: { width: 1400, height: 900 } })
  const faults: string[] = []
  room.on('pageerror', error => faults.push(error.message))
  await room.goto(`${inject('hostUrl')}devhost/#old-memo/random`)
  for (const side of [0, 1]) await room.frameLocator('.phone').nth(side).locator('.ql-editor').waitFor()
  await press(room.frames().find(frame => frame.url().includes('memo2'))!, START, [0, 0])
  for (const frame of room.frames()) if (frame.url().includes('memo2')) await isOpen(frame)
  const { frames, present } = await writeAtRandom(room)

  // A caret that waits to write in bold is nobody else's matter.
  const text = (frame: Frame) =>
    frame.evaluate(() => document.querySelector('.ql-editor')!.textContent!.replaceAll('\ufeff', ''))
  await expect
    .poll(async () => (await text(frames[0])) === (await text(frames[1])), { timeout: 20_000 })
    .toBe(true)
  const { atext } = await (await fetch(`${inject('hostUrl')}old-memos/random`)).json()
  const markers = (text: string) => (text.match(/[\u4e00-\u4e7f]/g) ?? []).sort().join('')
  expect(markers(atext.text)).toBe([...present].sort().join(''))
  expect(markers(await text(frames[0]))).toBe(markers(atext.text))
  expect(faults).toEqual([])
  await room.close()
})
