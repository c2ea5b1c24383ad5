import { expect, test } from 'vitest'
import { isSafeAudioUrl } from './audioFiles.ts'
import { detectDownloadExtension, sniffAudioFormat } from './audioFormat.ts'

test.each([
  ['ID3', 'mp3'],
  ['\xff\xf1', 'aac'],
  ['\xff\xfb', 'mp3'],
  ['\0\0\0\x18ftyp3gp4', '3gp'],
  ['\0\0\0\x18ftypM4A ', 'mp4'],
  ['RIFF....WAVE', 'wav'],
  ['RIFF....AVI ', undefined],
  ['{"code":1}', undefined],
])('a file that begins with %j is %s', (begin, format) => {
  expect(sniffAudioFormat(Uint8Array.from(begin, letter => letter.charCodeAt(0)))).toBe(format)
})

test.each([
  ['#!AMR-WB\n', '', '', 'amr'],
  ['\0\0\0\x18ftypM4A ', 'https://a/b.mp4?c', '', 'mp4'],
  ['\0\0\0\x18ftypisom', '', 'video/mp4', 'mp4'],
  ['\0\0\0\x18ftypisom', '', 'audio/mp4', 'm4a'],
  ['?', 'https://a/b.ogg', 'audio/webm', 'ogg'],
  ['?', 'https://a/b', 'audio/ogg;codecs=opus', 'ogg'],
])(
  'a file that begins with %j, from "%s" and of type "%s", is saved as .%s',
  async (begin, url, type, ending) => {
    expect(await detectDownloadExtension(new Blob([begin], { type }), url)).toBe(ending)
  },
)

test('only addresses of the web are played', () => {
  Object.assign(globalThis, { location: { href: 'https://page/' } })
  const urls = [
    'https://a/b.m4a',
    'http://a',
    '/meetings/a',
    'javascript:alert(1)',
    'data:audio/mp3,',
    'blob:x',
  ]
  expect(urls.map(isSafeAudioUrl)).toEqual([true, true, true, false, false, false])
})
