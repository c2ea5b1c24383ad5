import { beforeEach, expect, test, vi } from 'vitest'
import { type AttachmentServices, configureGrid, type GridAttachment } from '../../core/index.ts'
import { createAttachmentController } from './attachmentController.ts'

const file = (name: string, size = 1) => new File(['x'.repeat(size)], name)
const stored = (name: string): GridAttachment => ({ fileId: name, fileName: name, fileSize: 1, type: 'File' })

let cell: GridAttachment[]
let ends: Map<string, (error?: Error) => void>
let upload: ReturnType<typeof vi.fn<AttachmentServices['upload']>>
let isWritable: boolean

function open(maxFiles = 9) {
  const services: AttachmentServices = { maxFiles, maxFileSize: 5, upload }
  const address = { tableId: 't', rowId: 'r', fieldId: 'f' }
  return createAttachmentController(
    {
      ...address,
      current: null,
      getCurrent: () => cell,
      canEdit: () => isWritable,
      async onSubmit(next) {
        await Promise.resolve()
        cell = next
      },
    },
    services,
  )
}
const names = () => cell.map(each => each.fileName)
const passed = () => new Promise(resolve => setTimeout(resolve))

beforeEach(() => {
  configureGrid({ t: (key, values) => `${key} ${Object.values(values ?? {})}`.trim() })
  cell = []
  isWritable = true
  ends = new Map()
  upload = vi.fn(({ name }) => {
    return new Promise((resolve, reject) => {
      ends.set(name, error => (error ? reject(error) : resolve(stored(name))))
    })
  })
})

test('three files at once, and all that end together stay', async () => {
  const uploads = open()
  uploads.add(['a', 'b', 'c', 'd'].map(name => file(name)))
  expect(uploads.tasks().map(task => task.status)).toEqual(['uploading', 'uploading', 'uploading', 'queued'])
  ends.get('a')!()
  ends.get('b')!()
  await passed()
  expect(names()).toEqual(['a', 'b'])
  expect(uploads.tasks().map(task => [task.file.name, task.status])).toEqual([
    ['c', 'uploading'],
    ['d', 'uploading'],
  ])
})

test('too many or too large files are refused together', () => {
  const uploads = open(2)
  cell = [stored('old')]
  expect(() => uploads.add([file('a'), file('b')])).toThrow('memo.database.attachment.limit 2')
  expect(() => uploads.add([file('a', 9)])).toThrow('memo.database.attachment.size')
  isWritable = false
  expect(() => uploads.add([file('a')])).toThrow('memo.database.attachment.unavailable')
  expect(uploads.tasks()).toEqual([])
})

test('a stored file that could not be put into its cell is not uploaded again', async () => {
  const uploads = open()
  uploads.add([file('a')])
  isWritable = false
  ends.get('a')!()
  await passed()
  expect(uploads.tasks()).toMatchObject([{ status: 'error', error: 'memo.database.attachment.unavailable' }])
  isWritable = true
  uploads.retry(uploads.tasks()[0].id)
  await passed()
  expect(names()).toEqual(['a'])
  expect(upload).toHaveBeenCalledOnce()
})

test('a cancelled upload adds nothing', async () => {
  const uploads = open()
  uploads.add([file('a')])
  uploads.cancel(uploads.tasks()[0].id)
  ends.get('a')!()
  await passed()
  expect([uploads.tasks(), names()]).toEqual([[], []])
})
