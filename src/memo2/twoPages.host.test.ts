/*
 * Runs the memo in a real browser, inside the development host's page with two phones side by
 * side. `openRoom` starts each test with a memo that both phones show, `write` types into one
 * frame, and `choose` presses the host's buttons for going offline or reopening. What counts is
 * read back from the server with `savedText` or from the frames. Saves and answers take real time,
 * so the tests poll for results or wait for a certain request.
 */
import type { Frame, Page } from 'playwright'
import { expect, inject, test } from 'vitest'
import { browserForTests } from '../../devhost/testing/browser.ts'
import { randomFrom, seeds } from './testing/random.ts'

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
    // The remainder turns any number into an existing node. In an empty memo it is NaN and finds
    // no text, so the editor is only focused.
    const text = texts[node % texts.length]
    root.focus()
    if (text) getSelection()!.collapse(text, offset % (text.data.length + 1))
  }, places)
  // The keyboard belongs to the whole browser page, so the text goes to the frame that was focused
  // just before.
  await frame.page().keyboard.insertText(written)
}

/**
 * Gives `write` a text node to aim at and `isOpen` something to wait for, as an empty editor would
 * never count as open.
 */
const START = 'There is always some text here.'

const isOpen = (frame: Frame) =>
  frame.waitForFunction(() => document.querySelector('.ql-editor')?.textContent)

/** Opens a memo on two phones side by side. */
async function openRoom(memo: string) {
  const room = await browser().newPage({ viewport: { width: 1400, height: 900 } })
  await room.goto(`${inject('hostUrl')}devhost/#old-memo/${memo}`)
  // The frames can be picked by address only after both editors are there. Their index then serves
  // as the number of the phone too.
  for (const side of [0, 1]) await room.frameLocator('.phone').nth(side).locator('.ql-editor').waitFor()
  const frames = room.frames().filter(frame => frame.url().includes('memo2'))
  await write(frames[0], START, [0, 0])
  // The text was written on one phone only, so seeing it on both shows that it went through the
  // server.
  await Promise.all(frames.map(isOpen))
  return { room, frames }
}

/** Uses the host's panel for one of the phones. */
async function choose(room: Page, side: number, name: string) {
  await room.getByLabel('Send to').selectOption(String(side))
  await room.getByRole('button', { name, exact: true }).click()
}

async function reopen(room: Page, side: number, frame: Frame) {
  // Listening starts before the click, else a quick navigation could be missed.
  const isLoaded = room.waitForEvent('framenavigated', each => each === frame)
  await choose(room, side, 'Reopen from its reports')
  await isLoaded
  await isOpen(frame)
}

async function savedText(memo: string): Promise<string> {
  const { atext } = await (await fetch(`${inject('hostUrl')}old-memos/${memo}`)).json()
  return atext.text
}

/** Holds requests of the room back until it is called. */
async function holdBack(room: Page, address: string) {
  let letGo = () => {}
  // The promise runs its function at once, so `letGo` is already the real one when it is returned.
  // After its call, later requests pass without waiting.
  const isFree = new Promise<void>(resolve => {
    letGo = resolve
  })
  await room.route(address, async route => {
    await isFree
    await route.continue()
  })
  return letGo
}

// The order matters: "1" is on its way and held, "2" is written behind it, and the phone is opened
// anew with its page held as well. Then the first save is let go, and "2" must be sent before the
// new page has loaded. If either were applied twice, the text would not begin with a single "123".
test('words that are saved while the memo is being opened anew stay single', async () => {
  const { room, frames } = await openRoom('reopened')
  // Waits for the opening text to be saved, so the request held below can only carry the letters.
  await expect.poll(() => savedText('reopened')).toBe(`${START}\n`)
  const letSave = await holdBack(room, '**/old-memos/save')
  const sent = (letter: string) =>
    room.waitForRequest(
      request =>
        request.url().endsWith('/save') && request.postDataJSON().userChange.changeset.endsWith(letter),
    )
  // Waiting begins before writing, so the request can't slip by.
  const isFirstSent = sent('1')
  await write(frames[0], '1', [0, 0])
  await isFirstSent
  await write(frames[0], '2', [0, 1])
  await frames[0].evaluate(() => dispatchEvent(new Event('pagehide')))

  const letLoad = await holdBack(room, '**/memo2.html')
  const isOpenAgain = reopen(room, 0, frames[0])
  await room.waitForRequest('**/memo2.html')
  const isSecondSent = sent('2')
  letSave()
  await isSecondSent
  letLoad()
  await isOpenAgain
  await write(frames[0], '3', [0, 2])
  await expect.poll(() => savedText('reopened')).toContain('3')
  expect(await savedText('reopened')).toBe(`123${START}\n`)
  await room.close()
})

test('words that could not be saved come back with their memo, and reach no other one', async () => {
  const { room, frames } = await openRoom('left')
  await expect.poll(() => savedText('left')).toBe(`${START}\n`)
  await choose(room, 0, 'Go offline')
  await write(frames[0], 'last ', [0, 0])
  await choose(room, 0, 'New memo')
  await expect.poll(() => frames[0].locator('.ql-editor').innerText()).toBe('\n')
  await room.evaluate(() => location.assign('#old-memo/next'))
  // Once the frame is gone, nothing that its page held in memory can bring the words back.
  await expect.poll(() => room.frames().includes(frames[0])).toBe(false)
  await room.evaluate(() => location.assign('#old-memo/left'))
  await expect.poll(() => savedText('left')).toBe(`last ${START}\n`)
  // The memo opened in between must have stayed empty.
  expect(await savedText('next')).toBe('\n')
  await room.close()
})

test('keys reach the phone that was touched last, also when the other one hears of them', async () => {
  const { room, frames } = await openRoom('focus')
  for (const [side, letter] of ['1', '2', '3'].entries()) {
    await frames[side % 2].locator('.ql-editor').click()
    await room.keyboard.type(letter)
    // Both frames must show the letter first: only then has the other phone taken in the change
    // that could have drawn the focus away.
    for (const frame of frames) await frame.getByText(letter).waitFor()
    const isFocused = await frames[side % 2].evaluate(() => document.hasFocus())
    expect(isFocused).toBe(true)
  }
  await room.close()
})

/** Formats and insertions: nothing that takes words away. */
const COMMANDS = [3020, 3030, 3031, 3050, 3052, 3053, 3054, 3055, 3060, 3092, 3093]
const PARAMS = { index: 1, type: 1, files: [{ fileType: 5, fileName: 'plan' }] }

/** Gives the letters that were written, each of them once. */
async function writeAtRandom(room: Page, frames: Frame[], seed: number) {
  // Of 14 equally likely events, one goes offline, one goes online, one reopens, two run a command
  // and nine write a marker.
  const random = randomFrom(seed)
  let markers = ''
  for (let step = 0; step < 40; step++) {
    const side = random(2)
    const frame = frames[side]
    const places = [random(50), random(50)] as const
    const event = random(14)
    if (event === 0) await choose(room, side, 'Go offline')
    else if (event === 1) await choose(room, side, 'Go online')
    else if (event === 2) await reopen(room, side, frame)
    else if (event < 5) {
      const message = { id: 'x', type: 0, cmdId: COMMANDS[random(COMMANDS.length)], params: PARAMS } as const
      await frame.evaluate(message => window.vesk.onMessage(message), message)
    } else {
      const marker = String.fromCodePoint(0x4e00 + step)
      markers += marker
      await write(frame, marker, places)
    }
  }
  // A phone that was left offline could never send its last words.
  for (const side of [0, 1]) await choose(room, side, 'Go online')
  return markers
}

test.each(seeds(1))(
  'two pages write one memo through the app and the server, whatever happens on the way (seed %i)',
  async seed => {
    // The seed is part of the name, so each run writes to a memo of its own.
    const memo = `random-${seed}`
    const { room, frames } = await openRoom(memo)
    const faults: string[] = []
    room.on('pageerror', error => faults.push(error.message))
    const markers = await writeAtRandom(room, frames, seed)

    // A caret that waits to write in bold is nobody else's matter.
    const text = (frame: Frame) =>
      frame.evaluate(() => document.querySelector('.ql-editor')!.textContent!.replaceAll('\ufeff', ''))
    await expect
      .poll(async () => (await text(frames[0])) === (await text(frames[1])), { timeout: 20_000 })
      .toBe(true)
    for (const shown of [await savedText(memo), await text(frames[0])]) {
      // Markers rise with the steps, from U+4E00 to at most U+4E27, so sorting restores the order
      // of writing wherever they landed. A lost or doubled one makes the strings differ.
      expect([...shown.matchAll(/[\u4e00-\u4e7f]/g)].sort().join('')).toBe(markers)
    }
    expect(faults).toEqual([])
    await room.close()
  },
)
