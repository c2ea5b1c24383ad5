import type { Frame, Page } from 'playwright'
import { expect, test } from 'vitest'
import { browserForTests } from '../../../../devhost/testing/browser.ts'
import { openMemoWindow } from '../../../../devhost/testing/memoWindow.ts'
import { LINE_END, TEXT_END, TEXT_START } from '../../../common/testing/caretKeys.ts'
import { randomRuns } from '../../../common/testing/randomRuns.ts'

const browser = browserForTests()

/** What each person types: whose letter it is can be told by itself. */
const ALPHABETS = { anna: 'abcdefgh', mei: 'ijklmnop', zeng: 'qrstuvwx' }

/** Where people go between two letters, and what else they do there. */
const WAYS = [TEXT_START, 'ArrowLeft', 'ArrowUp', LINE_END, TEXT_END, 'ControlOrMeta+b']

/** Each message takes its time, in either direction, and now and then the connection breaks. */
async function slowDown(page: Page) {
  await page.routeWebSocket(/collaboration/, socket => {
    const server = socket.connectToServer()
    const link = (deliver: (message: string | Buffer) => void) => {
      let last = Promise.resolve()
      return (message: string | Buffer) => {
        const wait = Math.random() < 0.5 ? 0 : Math.random() * 150
        last = last.then(async () => {
          await new Promise(done => setTimeout(done, wait))
          deliver(message)
        })
      }
    }
    socket.onMessage(link(message => server.send(message)))
    server.onMessage(link(message => socket.send(message)))
    setTimeout(() => void socket.close({ code: 4000 }), 3000 + Math.random() * 20_000)
  })
}

/** How many letters of an alphabet the editor shows, and how many its Y.Doc has. */
function count(frame: Frame, alphabet: string) {
  return frame.evaluate(alphabet => {
    const countIn = (text: string) => [...text].filter(letter => alphabet.includes(letter)).length
    const { doc, plugins } = window.editor!.state
    const sync = plugins.find(plugin => (plugin as unknown as { key: string }).key === 'y-sync$')!
    const { type } = sync.getState(window.editor!.state)
    return [countIn(doc.textContent), countIn(type.toString().replace(/<[^>]*>/g, ''))]
  }, alphabet)
}

/** How often each person types some letters in one memo. */
const TURNS = 20

test('every letter that people type at once stays, on a slow network that breaks', async () => {
  for (let memos = randomRuns(1).numRuns; memos; memos--) expect(await writeMemo()).toEqual([])
})

/** Lets everybody type into a new memo at once. Returns where the number of somebody's letters was wrong. */
async function writeMemo(): Promise<string[]> {
  const memo = crypto.randomUUID()
  const lost: string[] = []
  const writers = await Promise.all(
    Object.entries(ALPHABETS).map(async ([name, alphabet]) => {
      const { page, frames, editors } = await openMemoWindow(browser(), 'web', name, memo, slowDown)
      await editors[0].focus()
      return { page, frame: frames[0], name, alphabet, typed: 0 }
    }),
  )
  async function check(
    reader: (typeof writers)[number],
    { name, alphabet, typed }: (typeof writers)[number],
  ) {
    const counts = await count(reader.frame, alphabet)
    if (counts.some(each => each !== typed))
      lost.push(`${reader.name} has ${counts} of ${typed} from ${name}`)
  }

  const type = async (writer: (typeof writers)[number]) => {
    const { page, alphabet } = writer
    for (let turn = 0; turn < TURNS; turn++) {
      const way = WAYS[Math.floor(Math.random() * 3 * WAYS.length)]
      if (way) await page.keyboard.press(way)
      const letters = alphabet.slice(Math.floor(Math.random() * alphabet.length))
      await page.keyboard.type(letters, { delay: Math.random() * 40 })
      writer.typed += letters.length
      await check(writer, writer)
    }
  }
  await Promise.all(writers.map(type))
  for (const reader of writers) {
    for (const { alphabet, typed } of writers)
      await expect.poll(() => count(reader.frame, alphabet)).toEqual([typed, typed])
    await reader.page.close()
  }
  return lost
}
