import { afterEach, expect, test, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import { undoManagerOf } from '../../collab/binding/undoManager.ts'
import { openTestContainer } from '../../testing/testContainer.ts'
import { openMemo, openSharedMemo } from '../../testing/testMemo.ts'
import { dispatchCardToolbarAction } from '../cards/cardElement.ts'
import type { FileDropRequest } from '../uploads/hostUploads.ts'
import { isOwnHostImage } from './isOwnHostImage.ts'

const host = openTestContainer({ _name: 'memo' })

afterEach(() => {
  document.body.replaceChildren()
  host.emitted.splice(0)
  vi.useRealTimers()
})

const drawing = "data:image/svg+xml,<svg xmlns='http://www.w3.org/2000/svg' width='40' height='20'/>"
const picture = (attributes = '') => `<img src="${drawing}" ${attributes}>`
const attributes = (memo: ReturnType<typeof openMemo>) => memo.state.doc.firstChild!.attrs

test.each([
  ['', { width: null, align: 'center', desc: null }],
  ['data-width="abc" style="width: 90px" data-align="left"', { width: 90, align: 'left' }],
  ['data-width="0" data-desc=""', { width: 0, desc: null }],
])('a picture with %s is read as %o', (given, expected) => {
  expect(attributes(openMemo(picture(given)))).toMatchObject(expected)
})

test('a caption that is being written outlasts a colleague, and its own view', async () => {
  const { editors, synchronise } = openSharedMemo(
    2,
    `${picture('data-id="canal" data-desc="old"')}<p>below</p>`,
  )
  const [anna, mei] = editors
  const field = () => anna.view.dom.querySelector('textarea')!
  await userEvent.fill(field(), 'written')
  mei.commands.command(({ tr }) => Boolean(tr.setNodeAttribute(0, 'desc', 'other')))
  synchronise()
  expect(field().value).toBe('written')
  // Somebody moves the picture: its view is made anew.
  mei.commands.command(({ tr, state }) => {
    const moved = state.doc.firstChild!
    return Boolean(tr.delete(0, 1).insert(tr.doc.content.size, moved))
  })
  synchronise()
  // With the word that a colleague put in place of the same one.
  await expect.poll(() => anna.state.doc.lastChild!.attrs.desc).toBe('other written')
})

test('Enter ends a caption on the next line, and one that is left empty goes away', async () => {
  const memo = openMemo(picture())
  const card = memo.view.dom.querySelector('.node-image')!
  const field = () => card.querySelector('textarea')
  expect(field()).toBeNull()
  dispatchCardToolbarAction(card, 'caption')
  await userEvent.keyboard('View{Enter}below')
  expect(attributes(memo).desc).toBe('View')
  expect(memo.state.doc.lastChild!.textContent).toBe('below')
  await userEvent.clear(field()!)
  await userEvent.keyboard('{Escape}')
  expect(attributes(memo).desc).toBeNull()
  expect(field()).toBeNull()
})

test('one page has the host store a picture of another site, and undo keeps the stored one', () => {
  vi.useFakeTimers()
  const { editors, copies, synchronise } = openSharedMemo(2, '<p>text</p>')
  const [anna, mei] = editors
  const image = (src: string) => ({ type: 'image', attrs: { src } })
  anna.commands.insertContentAt(0, [
    image('https://else.example/a/photo.png?x=1'),
    image('file:///etc/passwd'),
  ])
  synchronise()
  vi.advanceTimersByTime(60_000)
  synchronise()
  const requests = host.emitted.filter(({ event }) => event === 'EditorRequestFileDrop')
  expect(requests).toHaveLength(1)
  const { nodeId, fileId, ...request } = requests[0].payload as FileDropRequest
  expect(request).toMatchObject({ source: 'url', fileName: 'photo.png' })
  host.send('HostFileUploadResult', {
    nodeId,
    fileId,
    status: 'success',
    url: 'https://files.orvik.com/1.png',
  })
  undoManagerOf(copies[0]).stopCapturing()
  anna.commands.insertContentAt(anna.state.doc.content.size - 1, ' typed')
  anna.commands.undo()
  synchronise()
  expect(attributes(mei)).toMatchObject({ src: 'https://files.orvik.com/1.png', reuploadStatus: 'done' })
})

test.each([
  ['https://files.ORVIK.com/a.png', true],
  ['https://orvik.com/a.png', true],
  ['blob:https://x.example/1', true],
  ['https://notorvik.com/a.png', false],
  ['https://orvik.com.evil.example/a.png', false],
  ['nothing', false],
  [undefined, false],
])('%s lies on the own storage: %s', (address, isOwn) => {
  expect(isOwnHostImage(address)).toBe(isOwn)
})
