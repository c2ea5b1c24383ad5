import type { Frame, Page } from 'playwright'
import { expect, inject, test } from 'vitest'
import { newToken, people } from '../../../devhost/people.ts'
import { browserForTests } from '../../../devhost/testing/browser.ts'
import type { PresenceUser } from '../collab/presence/presenceUsers.ts'
import { CONTAINER_GLOBAL, type Container } from '../shell/container.ts'

const browser = browserForTests()
const hostUrl = inject('hostUrl')
let memos = 0

/** Opens a memo for several people at once and gives each one's page, in the order of their names. */
async function open(view: string, names: string, memo = `test-${view}-${++memos}`) {
  const page = await browser().newPage({ viewport: { width: 1400, height: 900 } })
  await page.goto(`${hostUrl}devhost/#memo/${memo}/${view}/${names}`)
  const frames: Frame[] = []
  for (const [at, name] of names.split(',').entries()) {
    const place = page.locator('iframe').nth(at)
    await place
      .contentFrame()
      .locator(`.ProseMirror[contenteditable=${name !== 'guest'}]`)
      .waitFor()
    frames.push((await (await place.elementHandle())!.contentFrame())!)
  }
  return { page, frames, memo }
}

async function write(page: Page, frame: Frame, text: string) {
  await frame.locator('.ProseMirror').focus()
  // The keys below come faster than the browser tells of a moved caret.
  await expect
    .poll(async () => {
      await page.keyboard.press('Control+End')
      return frame.evaluate(() => {
        const { doc, selection } = window.editor!.state
        return doc.textBetween(selection.head, doc.content.size)
      })
    })
    .toBe('')
  await page.keyboard.type(text)
}

/** The lines of the memo, without other people's carets. */
const textIn = (frame: Frame) =>
  frame.evaluate(() => {
    const lines: string[] = []
    window.editor!.state.doc.descendants(node => {
      if (node.isTextblock) lines.push(node.textContent)
    })
    return lines.join('|')
  })

const steer = (page: Page, memo: string, action: string, content = {}) =>
  page.request.post(`${hostUrl}collaboration/${memo}/${action}`, { data: content })

test.each(['web', 'shadow', 'Android', 'iPhone'])(
  'two people write in one memo, and a reload finds it all (%s)',
  async view => {
    const { page, frames, memo } = await open(view, 'anna,mei')
    const [anna, mei] = frames
    await write(page, anna, '# Plan\nfrom **Anna**')
    await expect.poll(() => textIn(mei)).toBe('Plan|from Anna')
    await write(page, mei, '\n- from Mei')
    await expect.poll(() => textIn(anna)).toBe('Plan|from Anna|from Mei')
    expect(
      await anna.locator('.ProseMirror h1, .ProseMirror strong, .ProseMirror li').allTextContents(),
    ).toEqual(['Plan', 'Anna', expect.stringContaining('from Mei')])
    expect(await anna.locator('.collaboration-carets__label').innerText()).toBe(people[0].name)
    await page.close()

    const again = await open(view, 'anna', memo)
    await expect.poll(() => textIn(again.frames[0])).toBe('Plan|from Anna|from Mei')
    await again.page.close()
  },
)

test('a new token while somebody types leaves the caret, the keyboard and the history alone', async () => {
  const { page, frames } = await open('web', 'anna,mei')
  const [anna, mei] = frames
  await write(page, anna, 'one two')
  await expect.poll(() => textIn(mei)).toBe('one two')
  await page.keyboard.press('ArrowLeft')
  const before = await anna.evaluateHandle(() => window.editor)
  await anna.evaluate(
    ([container, token]) => {
      const { bus } = (window as unknown as Record<string, Container>)[container]
      bus!.emit('auth.token.update', { token })
    },
    [CONTAINER_GLOBAL, newToken(people[2])],
  )
  await page.keyboard.type('!')
  await expect.poll(() => textIn(mei)).toBe('one tw!o')
  await page.keyboard.type('!')
  await expect.poll(() => textIn(mei)).toBe('one tw!!o')
  expect(await before.evaluate(editor => editor === window.editor)).toBe(true)
  await expect.poll(() => mei.locator('.collaboration-carets__label').innerText()).toBe(people[2].name)
  // How much one undo takes back depends on how fast the keys came.
  await expect
    .poll(async () => {
      await page.keyboard.press('Control+z')
      return textIn(anna)
    })
    .toBe('')
  await expect.poll(() => textIn(mei)).toBe('')
  await page.close()
})

test('a host that shows another memo gets the last words of the old one, and nothing runs together', async () => {
  const { page, frames, memo } = await open('web', 'anna')
  const [anna] = frames
  await steer(page, memo, 'conditions', { holdAcknowledgements: true })
  await anna.evaluate(container => {
    const { bus } = (window as unknown as Record<string, Container>)[container]
    const drafts: string[] = []
    Object.assign(window, { drafts })
    bus!.on('editor.content.changed', draft => drafts.push((draft as { localId: string }).localId))
  }, CONTAINER_GLOBAL)
  await write(page, anna, 'first memo')
  await anna.evaluate(
    ([container, docLocalId]) => {
      const { bus, props } = (window as unknown as Record<string, Container>)[container]
      bus!.emit(`props:update:${props!._name}`, { ...props, docLocalId })
    },
    [CONTAINER_GLOBAL, `${memo}-next`],
  )
  await expect.poll(() => textIn(anna)).toBe('')
  expect(await anna.evaluate(() => (window as unknown as { drafts: string[] }).drafts)).toEqual([memo])
  await write(page, anna, 'second memo')
  await steer(page, memo, 'conditions', { holdAcknowledgements: false })
  await page.close()

  for (const [name, text] of [
    [memo, 'first memo'],
    [`${memo}-next`, 'second memo'],
  ]) {
    const later = await open('web', 'mei', name)
    await expect.poll(() => textIn(later.frames[0])).toBe(text)
    await later.page.close()
  }
})

test('what is written while the link is down reaches everybody when it is back', async () => {
  const { page, frames, memo } = await open('web', 'anna,mei')
  const [anna, mei] = frames
  await write(page, anna, 'before')
  await expect.poll(() => textIn(mei)).toBe('before')
  await steer(page, memo, 'conditions', { linkDown: true })
  await write(page, anna, ' Anna')
  await write(page, mei, '\nMei')
  await steer(page, memo, 'conditions', { linkDown: false })
  await expect.poll(() => textIn(anna), { timeout: 20_000 }).toBe('before Anna|Mei')
  await expect.poll(() => textIn(mei)).toBe('before Anna|Mei')
  await page.close()
})

test('a memo that is still on its way says so, and invites to write only when it is empty', async () => {
  const { page, frames, memo } = await open('web', 'anna')
  const invitation = frames[0].locator('[data-placeholder]')
  await invitation.waitFor()
  await write(page, frames[0], 'kept')
  await page.close()

  const later = await browser().newPage()
  await steer(later, memo, 'conditions', { holdFirstSync: true, holdAcknowledgements: true })
  await later.goto(`${hostUrl}devhost/#memo/${memo}/web/anna`)
  const frame = later.frameLocator('iframe')
  await frame.getByRole('progressbar').waitFor()
  expect(await frame.locator('[data-placeholder]').count()).toBe(0)
  await steer(later, memo, 'conditions', { holdFirstSync: false, holdAcknowledgements: false })
  await frame.getByText('kept').waitFor()
  expect(await frame.getByRole('progressbar').count()).toBe(0)
  await later.close()
})

test('a click into a memo that may only be read gives it the keys', async () => {
  const { page, frames } = await open('web', 'anna')
  const [anna] = frames
  await write(page, anna, 'to be copied')
  await page.getByRole('button', { name: 'Read-only' }).click()
  await anna.locator('.ProseMirror[contenteditable=false]').click()
  await page.keyboard.press('Control+a')
  await expect.poll(() => anna.evaluate(() => getSelection()!.toString())).toBe('to be copied')
  await page.close()
})

test.each(['web', 'Android'])(
  'somebody without an account follows a public memo until access ends (%s)',
  async view => {
    const memo = `public-${view}`
    const draft = await open(view, 'anna', memo)
    await write(draft.page, draft.frames[0], 'For all')
    await draft.page.close()

    const { page, frames } = await open(view, 'anna,guest', memo)
    const [anna, guest] = frames
    /** What a person's page told the host, newest first. */
    const told = async (event: string) => {
      await page.getByPlaceholder('Filter').fill(event)
      const reports = await page.locator('.traffic li:not([hidden]) pre').allTextContents()
      return reports.map(text => JSON.parse(text))
    }
    const peopleSeen = async (reader: string) =>
      (await told(`${reader}: editor.collab.presence`)).map(({ users }) => users.map(nameOf).join())
    const nameOf = (user: PresenceUser) => (user.anonymous ? 'a guest' : user.id)

    await write(page, anna, ' of you')
    await guest.getByText('For all of you').waitFor()
    await expect.poll(() => peopleSeen('anna')).toEqual(['a guest', ''])
    await expect.poll(() => peopleSeen('guest')).toEqual(['anna', ''])
    await steer(page, memo, 'conditions', { publicAccessRevoked: true })
    await expect
      .poll(() => told('guest: editor.public.memo.event'))
      .toEqual([expect.objectContaining({ type: 'memo:access_revoked', memoId: `server-${memo}` })])
    expect(await peopleSeen('guest')).toEqual(['', 'anna', ''])
    await expect.poll(() => peopleSeen('anna')).toEqual(['', 'a guest', ''])
    await write(page, anna, ' no more')
    await expect.poll(() => textIn(anna)).toBe('For all of you no more')
    expect(await guest.locator('.ProseMirror').innerText()).toBe('For all of you')
    await page.close()
  },
)
