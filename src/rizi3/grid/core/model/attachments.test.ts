/*
 * Feeds raw cell values, addresses and MIME types as plain literals through the attachment
 * helpers, with no set-up or state shared beyond one sample file.
 */
import { expect, test } from 'vitest'
import { attachments, attachmentType, isAttachmentValue, safeAttachmentUrl } from './attachments.ts'

const photo = { fileId: 'a', fileName: 'a.png', fileSize: 10, type: 'Image' }

test('a cell keeps the files that it really names', () => {
  // The first file with an id wins, so `again.png` is dropped, while a negative size only becomes
  // 0.
  expect(
    attachments([
      { ...photo, url: 'https://files.example/a.png', thumbnailUrl: 'javascript:alert(1)', secret: 1 },
      { ...photo, fileName: 'again.png' },
      { ...photo, fileId: 'b', fileSize: -1 },
      { ...photo, fileId: 'c', type: 'Program' },
      { ...photo, fileId: '' },
      null,
    ]),
  ).toEqual([
    { ...photo, url: 'https://files.example/a.png' },
    { ...photo, fileId: 'b', fileSize: 0 },
  ])
})

// The parsed list must be as long as the given one: two copies of `photo` parse to 1 file, not 2.
test.each([
  [null, true],
  [[], true],
  [[photo], true],
  [[photo, { ...photo }], false],
  ['a.png', false],
])('%j may be written into an attachment cell: %s', (value, allowed) =>
  expect(isAttachmentValue(value)).toBe(allowed),
)

// `/relative` fails because `new URL` throws without a base.
test.each([
  ['blob:https://app.example/1', true],
  ['http://files.example/x', true],
  ['data:text/html,<script>', false],
  ['/relative', false],
])('%s is kept as an address: %s', (url, kept) => expect(safeAttachmentUrl(url) !== undefined).toBe(kept))

test.each([
  ['image/png', 'Image'],
  ['VIDEO/mp4', 'Video'],
  ['application/pdf', 'File'],
  ['', 'File'],
])('%j is a file of type %s', (mime, type) => expect(attachmentType(mime)).toBe(type))
