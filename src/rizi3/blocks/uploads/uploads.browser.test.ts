import { afterEach, expect, test, vi } from 'vitest'
import { openTestContainer } from '../../testing/testContainer.ts'
import { openMemo, openSharedMemo } from '../../testing/testMemo.ts'
import { uploads as feature } from './feature.ts'
import type { PlaceholderAttributes } from './placeholderUploads.ts'

const host = openTestContainer({ _name: 'memo' })

afterEach(() => {
  document.body.replaceChildren()
  vi.restoreAllMocks()
})

type Memo = ReturnType<typeof openMemo>

const blocks = (memo: Memo) => memo.getJSON().content!.map(({ type }) => type)
const uploadsIn = (memo: Memo) =>
  memo
    .getJSON()
    .content!.filter(({ type }) => type === 'imageUpload')
    .map(({ attrs }) => attrs as PlaceholderAttributes)

/** What the host says of a file under a node id. */
function report(nodeId: string, fileId: string, status?: string, url = `https://files.orvik.com/${fileId}`) {
  const name = status ? 'HostFileUploadResult' : 'HostFileUploadProgress'
  host.send(name, {
    nodeId,
    fileId,
    progress: 50,
    fileName: fileId,
    fileSize: 9,
    ...(status && { status, url }),
  })
}

test('the host begins one upload at a time, and none where nobody may write', () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  const memo = openMemo()
  const end = feature.companions!.uploadRequest({ editor: memo, yDoc: null as never })
  memo.setEditable(false)
  host.send('HostRequestUpload', { limit: 0 })
  expect(uploadsIn(memo)).toEqual([])
  memo.setEditable(true)
  host.send('HostRequestUpload', { limit: 0, _source: 'another' })
  host.send('HostRequestUpload', { limit: 0, _source: 'memo' })
  const [{ nodeId, ...attributes }] = uploadsIn(memo)
  expect(attributes).toMatchObject({ accept: '', limit: 1, maxSize: 2 ** 30 })
  // The next letter goes below, not in its place.
  memo.commands.insertContent('next')
  expect(blocks(memo)).toEqual(['imageUpload', 'paragraph'])
  end()
})

test('files take the place of their placeholder when all have ended, and undo leaves no empty one', async () => {
  const { editors } = openSharedMemo(1, '<p>above</p>')
  const [memo] = editors
  memo.commands.insertContentAt(7, [
    { type: 'imageUpload', attrs: { nodeId: 'two-files' } },
    { type: 'paragraph' },
  ])
  report('two-files', 'a.png')
  report('two-files', 'b.png', 'success')
  await Promise.resolve()
  expect(blocks(memo)).toContain('imageUpload')
  report('two-files', 'a.png', 'success')
  await expect.poll(() => blocks(memo)).toEqual(['paragraph', 'image', 'image', 'paragraph'])
  memo.commands.insertContentAt(1, 'typed ')
  report('two-files', 'late.png', 'success')
  await expect.poll(() => blocks(memo)).toEqual(['paragraph', 'image', 'image', 'image', 'paragraph'])
  memo.commands.undo()
  memo.commands.undo()
  memo.commands.undo()
  expect(blocks(memo)).toEqual(['paragraph', 'paragraph'])
})

test('an upload waits while its placeholder is out of reach, and a failure stays in sight', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  const memo = openMemo()
  const placeholder = { type: 'imageUpload', attrs: { nodeId: 'waits' } }
  memo.commands.setContent([placeholder, { type: 'paragraph' }])
  memo.setEditable(false)
  report('waits', 'a.png', 'success')
  report('waits', 'b.png', 'error')
  await Promise.resolve()
  expect(blocks(memo)).toEqual(['imageUpload', 'paragraph'])
  memo.destroy()
  const later = openMemo()
  later.commands.setContent([placeholder, { type: 'paragraph' }])
  await expect.poll(() => blocks(later)).toEqual(['image', 'imageUpload', 'paragraph'])
})
