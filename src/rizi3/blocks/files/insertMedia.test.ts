import { expect, test } from 'vitest'
import { type HostFile, mediaNode } from './insertMedia.ts'

const file = { url: 'u', fileName: 'a.m4a', fileSize: 10 }

test.each([
  [{ type: 4 }, 'audioBlot', { size: '10', cardStyle: 'file', fileId: expect.stringMatching(/^audio-/) }],
  [{ fileType: 'video', previewUrl: 'p' }, 'video', { fileSize: 10, thumbnailUrl: 'p' }],
  [{ fileName: 'photo.final.png' }, 'image', { src: 'u', alt: 'photo.final', title: 'photo.final' }],
  [{ type: 'image', fileName: null }, 'image', { src: 'u', alt: '', title: '' }],
  [{ fileName: 'plan.PDF', fileId: 'given' }, 'fileCard', { fileName: 'plan.PDF', fileId: 'given' }],
])('%o becomes a block "%s"', (given, type, attrs) => {
  expect(mediaNode({ ...file, ...given } as HostFile)).toMatchObject({ type, attrs })
})

test('files that come at once get ids of their own', () => {
  const ids = Array.from({ length: 50 }, () => mediaNode(file).attrs!.fileId)
  expect(new Set(ids).size).toBe(50)
})
