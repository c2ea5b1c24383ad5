import type { Frame, Locator } from 'playwright'
import { expect, inject, test } from 'vitest'
import { browserForTests } from '../../../../devhost/testing/browser.ts'
import type {} from '../../../../devhost/testing/startForTests.ts'

const browser = browserForTests()

/** What the host hears when a card is tapped or clicked. Null where the page itself opens it, or only selects it. */
const CARDS: Readonly<Record<string, { phone: string | null; web: string | null }>> = {
  fileCard: { phone: 'editor.media.preview', web: 'editor.media.preview' },
  video: { phone: 'editor.media.preview', web: 'editor.media.preview' },
  mailBlot: { phone: 'editor.card.preview', web: 'editor.card.preview' },
  messageLinkBlot: { phone: 'editor.card.preview', web: 'editor.card.preview' },
  katexBlock: { phone: 'editor.insert.math.input', web: null },
  codeDiagram: { phone: 'editor.codeDiagram.fullscreen', web: null },
  image: { phone: null, web: null },
}

/** Controls of cards, with what the host hears when they are tapped. */
const BUTTONS: Readonly<Record<string, string>> = {
  '.node-video .card-more-btn': 'editor.card.actions',
  '.node-mindMap .card-more-btn': 'editor.card.actions',
  '.node-codeDiagram .card-more-btn': 'editor.card.actions',
  '.richkit-file-card-node-actions': 'editor.media.preview',
  '.audio-card-play': 'editor.card.preview',
  '.message-link-details': 'editor.card.preview',
  '.node-image .block-caption': 'editor.record.focus',
}

async function openCards(view: string) {
  const context = await browser().newContext({ viewport: { width: 1300, height: 900 }, hasTouch: true })
  const page = await context.newPage()
  await page.goto(`${inject('hostUrl')}devhost/#memo/sample-touches-${view}/${view}/anna`)
  const place = page.locator('iframe').first()
  const frame = (await (await place.elementHandle())!.contentFrame()) as Frame
  await frame.locator('h2[data-id]').first().waitFor()
  const diagram = frame.locator('.node-codeDiagram').first()
  await diagram.scrollIntoViewIfNeeded()
  await diagram.locator('svg g.node').first().waitFor()
  const fingers = await context.newCDPSession(page)
  const touch = (type: 'touchStart' | 'touchEnd', touchPoints: { x: number; y: number }[]) =>
    fingers.send('Input.dispatchTouchEvent', { type, touchPoints })

  /** Acts on a height of an element, and gives the commands that the host heard. */
  async function act(element: Locator, height: number, how: 'tap' | 'hold' | 'click') {
    await page.locator('.traffic ol').evaluate(log => log.replaceChildren())
    await element.evaluate(async each => {
      each.scrollIntoView({ block: 'center' })
      await new Promise(requestAnimationFrame)
    })
    const box = (await element.boundingBox())!
    const point = { x: box.x + box.width / 3, y: box.y + box.height * height }
    if (how === 'click') await page.mouse.click(point.x, point.y)
    else {
      await touch('touchStart', [point])
      if (how === 'hold') await page.locator('dialog').waitFor()
      await touch('touchEnd', [])
    }
  }
  const heard = () => page.locator('.traffic li.to-app b').allTextContents()
  const closePanels = () =>
    page.locator('dialog').evaluateAll(panels => {
      for (const panel of panels) panel.remove()
    })
  const selected = () =>
    frame.evaluate(() => {
      const { selection } = window.editor!.state
      return 'node' in selection && (selection.node as { type: { name: string } }).type.name
    })
  return { frame, act, heard, closePanels, selected, close: () => context.close() }
}

test.each(['Android', 'iPhone', 'web'])(
  'each half of a card does the same by finger and by mouse: %s',
  async view => {
    const { frame, act, heard, closePanels, selected, close } = await openCards(view)
    const isWeb = view === 'web'
    for (const [type, opens] of Object.entries(CARDS)) {
      const card = frame.locator(`.node-${type}`).first()
      const body = type === 'image' ? card.locator('img').first() : card
      for (const height of [0.2, 0.7]) {
        await act(body, height, isWeb ? 'click' : 'tap')
        const command = opens[isWeb ? 'web' : 'phone']
        if (command) await expect.poll(heard, { message: `${type} at ${height}` }).toContain(command)
        else await expect.poll(selected).toBe(type)
        await closePanels()
        if (isWeb) continue
        await act(body, height, 'hold')
        expect(await heard(), `${type} held at ${height}`).toContain('editor.card.actions')
        expect(await selected()).toBe(type)
        await closePanels()
      }
    }
    await close()
  },
)

test('the buttons and captions of cards take their taps for themselves', async () => {
  const { frame, act, heard, closePanels, close } = await openCards('iPad')
  for (const [button, command] of Object.entries(BUTTONS)) {
    await act(frame.locator(button).first(), 0.8, 'tap')
    await expect.poll(heard, { message: button }).toContain(command)
    expect((await heard()).filter(each => /preview|actions|fullscreen/.test(each)).length).toBeLessThan(2)
    await closePanels()
  }
  await close()
})
