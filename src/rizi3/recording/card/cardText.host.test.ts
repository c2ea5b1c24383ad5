import type { Node } from '@tiptap/pm/model'
import type { Frame, Page } from 'playwright'
import { expect, test } from 'vitest'
import { browserForTests } from '../../../../devhost/testing/browser.ts'
import { openMemoWindow, steerServer, textIn } from '../../../../devhost/testing/memoWindow.ts'
import { LINE_END } from '../../../common/testing/caretKeys.ts'
import type { MeetingCardAttributes } from '../block/attributes.ts'

const browser = browserForTests()

/** Two people who have one meeting card open. */
async function openCard(attributes: object) {
  const { page, frames, memo } = await openMemoWindow(browser(), 'web', 'anna,mei')
  const card = { type: 'aiMeetingNote', attrs: { cardId: 'card', ...attributes } }
  await steerServer(page, memo, 'seed', { content: [card] })
  for (const person of frames) await person.locator('.meeting-card').waitFor()
  return {
    page,
    memo,
    people: frames,
    link: (linkDown: boolean) => steerServer(page, memo, 'conditions', { linkDown }),
  }
}

const textOf = (person: Frame) => person.locator('.meeting-card-text:not([hidden]) .ProseMirror')

/** What the card's text shows, line by line. */
const linesOf = async (person: Frame) =>
  (await textOf(person).locator('p, h2').allTextContents()).filter(Boolean)

/** Waits until the person's memo has the text. */
async function untilKept(person: Frame, attribute: keyof MeetingCardAttributes, text: string) {
  const kept = () =>
    person.evaluate(name => window.editor!.state.doc.lastChild!.attrs[name] as string, attribute)
  await expect.poll(kept).toContain(text)
}

const press = async (page: Page, ...keys: string[]) => {
  for (const key of keys) await page.keyboard.press(key)
}

test('two people who write the first notes apart keep all of them, and their carets and undo steps', async () => {
  const { page, people, link } = await openCard({})
  const [anna, mei] = people
  await link(true)
  for (const [person, name] of [
    [anna, 'Anna'],
    [mei, 'Mei'],
  ] as const) {
    await textOf(person).click()
    await page.keyboard.type(`${name} one`)
    await untilKept(person, 'notesContentText', `${name} one`)
    await press(page, 'Enter')
    await page.keyboard.type(`${name} two`)
    await untilKept(person, 'notesContentText', `${name} two`)
  }
  await link(false)
  const expected = ['Anna one', 'Anna two', 'Mei one', 'Mei two']
  for (const person of people) await expect.poll(async () => (await linesOf(person)).sort()).toEqual(expected)

  await page.keyboard.type(' and three')
  await untilKept(anna, 'notesContentText', 'Mei two and three')
  await expect
    .poll(async () => {
      await press(page, 'ControlOrMeta+z')
      return linesOf(mei)
    })
    .toEqual(expect.not.arrayContaining([expect.stringContaining('Mei')]))
  for (const person of people) await expect.poll(() => linesOf(person)).toEqual(['Anna one', 'Anna two'])
  await page.close()
})

test('undo leaves what a colleague has added to the lines that it takes back', async () => {
  const { page, people } = await openCard({})
  const [anna, mei] = people
  await textOf(mei).click()
  await page.keyboard.type('one')
  await press(page, 'Enter')
  await page.keyboard.type('two')
  await expect.poll(() => linesOf(anna)).toEqual(['one', 'two'])
  await textOf(anna).getByText('one').click()
  await press(page, LINE_END)
  await page.keyboard.type(' by Anna')
  await expect.poll(() => linesOf(mei)).toEqual(['one by Anna', 'two'])
  await textOf(mei).getByText('two').click()
  await press(page, 'ControlOrMeta+z')
  for (const person of people) await expect.poll(() => linesOf(person)).toEqual([' by Anna'])
  await page.close()
})

test('whoever writes notes stays there when the summary comes', async () => {
  const { page, memo, people } = await openCard({})
  const [anna, mei] = people
  await textOf(mei).click()
  await page.keyboard.type('Lamps')
  const attributes = { recordStartTime: 1, recordEndTime: 2, summaryContent: 'We move.' }
  await steerServer(page, memo, 'card', { cardId: 'card', attributes })
  await expect.poll(() => linesOf(anna)).toEqual(['We move.'])
  await mei.getByRole('tab', { name: 'Summary' }).waitFor()
  await page.keyboard.type(' and a ladder')
  await untilKept(anna, 'notesContentText', 'Lamps and a ladder')
  await page.close()
})

test('whoever has just opened the notes stays there when the meeting ends', async () => {
  const { page, memo, people } = await openCard({ recordStartTime: 1, recordingStatus: 'RECORDING' })
  const [anna, mei] = people
  const notes = anna.getByRole('tab', { name: 'Notes' })
  await notes.click()
  const attributes = { recordEndTime: 2, recordingStatus: 'STOPPED', summaryContent: 'We move.' }
  await steerServer(page, memo, 'card', { cardId: 'card', attributes })
  await expect.poll(() => linesOf(mei)).toEqual(['We move.'])
  await anna.getByRole('tab', { name: 'Summary' }).waitFor()
  expect(await notes.getAttribute('aria-selected')).toBe('true')
  await page.close()
})

test('two people correct a summary that the service has written, one goes to another tab meanwhile', async () => {
  const summaryContent = '## Plan\n\nThe lift opens at six.\n\n- Mei brings lamps\n- Anna asks the house'
  const { page, people, link } = await openCard({ recordStartTime: 1, recordEndTime: 2, summaryContent })
  const [anna, mei] = people
  await link(true)
  await textOf(anna).getByText('The lift opens').click()
  await press(page, LINE_END)
  await page.keyboard.type(' Sharp.')
  await untilKept(anna, 'summaryContent', 'Sharp')
  await anna.getByRole('tab', { name: 'Notes' }).click()
  await textOf(mei).getByText('Mei brings').click()
  await press(page, LINE_END)
  await page.keyboard.type(' and a ladder')
  await untilKept(mei, 'summaryContent', 'ladder')
  await link(false)
  const expected = [
    'Plan',
    'The lift opens at six. Sharp.',
    'Mei brings lamps and a ladder',
    'Anna asks the house',
  ]
  await expect.poll(() => linesOf(mei)).toEqual(expected)
  await anna.getByRole('tab', { name: 'Summary' }).click()
  await expect.poll(() => linesOf(anna)).toEqual(expected)
  await page.close()
})

test('whoever writes in a card goes on when a colleague moves it, and finds all of it when the card was gone', async () => {
  const { page, people } = await openCard({})
  const [anna, mei] = people
  await textOf(mei).click()
  await page.keyboard.type('Lamps')
  await anna.evaluate(() => {
    const { doc, tr } = window.editor!.state
    const card = doc.lastChild!
    window.editor!.view.dispatch(
      tr.delete(doc.content.size - card.nodeSize, doc.content.size).insert(0, card),
    )
  })
  await expect
    .poll(() => mei.evaluate(() => window.editor!.state.doc.firstChild!.type.name))
    .toBe('aiMeetingNote')
  await page.keyboard.type(' and a')
  await anna.evaluate(() => {
    const { doc, tr } = window.editor!.state
    Object.assign(window, { card: doc.firstChild })
    window.editor!.view.dispatch(tr.delete(0, doc.firstChild!.nodeSize))
  })
  await textOf(mei).waitFor({ state: 'detached' })
  await anna.evaluate(() => {
    const { view } = window.editor!
    view.dispatch(view.state.tr.insert(0, (window as unknown as { card: Node }).card))
  })
  for (const person of people) await expect.poll(() => linesOf(person)).toEqual(['Lamps and a'])
  await page.close()
})

test('what somebody is writing reaches the others when a colleague moves another card before it', async () => {
  const { page, people } = await openCard({})
  const [anna, mei] = people
  await anna.evaluate(() => {
    const { commands, state } = window.editor!
    commands.insertContentAt(state.doc.content.size, { type: 'aiMeetingNote', attrs: { cardId: 'other' } })
  })
  await textOf(mei).nth(1).waitFor()
  await textOf(mei).first().click()
  await page.keyboard.type('Lamps')
  await anna.evaluate(() => {
    const { state, view } = window.editor!
    const [card, other] = state.doc.children
    view.dispatch(state.tr.delete(card.nodeSize, card.nodeSize + other.nodeSize).insert(0, other))
  })
  await untilKept(anna, 'notesContentText', 'Lamps')
  await page.close()
})

test('words of the transcript can be selected, and no key replaces the card', async () => {
  const sentence = { code: 102, segmentId: '1', speaker: 'Speaker 1', text: 'Good morning everybody' }
  const { page, people } = await openCard({
    recordEndTime: 1,
    transcriptContent: JSON.stringify([sentence]),
  })
  const [anna] = people
  await anna.getByRole('tab', { name: 'Transcript' }).click()
  const { x, y, height } = (await anna.getByText(sentence.text).boundingBox())!
  await page.mouse.move(x + 2, y + height / 2)
  await page.mouse.down()
  await page.mouse.move(x + 90, y + height / 2, { steps: 3 })
  await page.mouse.up()
  const selected = () => anna.evaluate(() => getSelection()!.toString())
  await expect.poll(selected).toMatch(/^Good m/)
  const memo = () => anna.evaluate(() => JSON.stringify(window.editor!.getJSON()))
  const before = await memo()
  await press(page, 'x', 'Backspace')
  expect(await selected()).toMatch(/^Good m/)
  await anna.getByText('Meeting notes').click()
  await press(page, 'Tab', 'x', 'Backspace')
  expect(await memo()).toBe(before)
  await page.close()
})

test('whoever may only read can select words of the summary', async () => {
  const { page, people } = await openCard({ recordEndTime: 1, summaryContent: 'We move.' })
  const [anna] = people
  await page.getByRole('button', { name: 'Read-only' }).click()
  await anna.locator('.meeting-card-text [contenteditable=false]').waitFor()
  await textOf(anna)
    .getByText('We move.')
    .dblclick({ position: { x: 5, y: 10 } })
  await expect.poll(() => anna.evaluate(() => getSelection()!.toString())).toBe('We')
  await page.close()
})

test('whoever writes notes writes on there after a click beside them', async () => {
  const { page, people } = await openCard({ recordEndTime: 1, summaryContent: 'We move.' })
  const [anna] = people
  await anna.getByRole('tab', { name: 'Notes' }).click()
  await textOf(anna).click()
  await page.keyboard.type('Lamps')
  const { x, y, height } = (await textOf(anna).boundingBox())!
  await page.mouse.click(x + 60, y + height + 4)
  await page.keyboard.type(' and a ladder')
  expect(await linesOf(anna)).toEqual(['Lamps and a ladder'])
  await page.close()
})

test('arrow keys lead from a text in the card to the lines beside it', async () => {
  const { page, frames, memo } = await openMemoWindow(browser(), 'web', 'anna')
  const attrs = { cardId: 'card', recordEndTime: 1, summaryContent: 'We move.' }
  const above = { type: 'paragraph', content: [{ type: 'text', text: 'Agenda' }] }
  const content = [above, { type: 'aiMeetingNote', attrs }, { type: 'paragraph' }]
  await steerServer(page, memo, 'seed', { content })
  await textOf(frames[0]).getByText('We move.').click()
  await press(page, 'ArrowUp', 's')
  await expect.poll(() => textIn(frames[0])).toBe('Agendas|')
  await page.close()
})

test('"Copy" takes the whole summary, each task once, and leaves the focus where somebody writes', async () => {
  const { page, frames, memo } = await openMemoWindow(browser(), 'shadow', 'anna')
  const [anna] = frames
  const attrs = { cardId: 'card', recordEndTime: 1, summaryContent: '- [ ] Mei brings lamps' }
  await steerServer(page, memo, 'seed', { content: [{ type: 'aiMeetingNote', attrs }] })
  await textOf(anna)
    .locator('p')
    .dblclick({ position: { x: 5, y: 10 } })
  await anna.getByRole('button', { name: 'Copy' }).click()
  await page.keyboard.type('Anna')
  await expect.poll(() => linesOf(anna)).toEqual(['Anna brings lamps'])
  await anna.getByRole('tab', { name: 'Notes' }).click()
  await textOf(anna).click()
  await press(page, 'ControlOrMeta+v')
  await expect.poll(() => linesOf(anna)).toEqual(['Mei brings lamps'])
  await page.close()
})
