import { expect, test } from 'vitest'
import { parseCopyLink } from './openMessageLink.ts'

test.each([
  ['https://a.b/copylink/x%20y', undefined, 'x y'],
  ['https://a.b/copylink?linkId=x', 'x', 'x'],
  ['https://a.b/copylink/x/?linkId=x', '', 'x'],
  ['https://a.b/copylink/x?linkId=y', undefined, undefined],
  ['https://a.b/copylink?linkId=x&linkId=x', undefined, undefined],
  ['https://a.b/copylink/x', 'y', undefined],
  ['https://a.b/other/x', undefined, undefined],
  [' https://a.b/copylink/x', undefined, undefined],
  ['https://me@a.b/copylink/x', undefined, undefined],
  ['ftp://a.b/copylink/x', undefined, undefined],
  ['https://a.b/copylink/%E0%A4%A', undefined, undefined],
])('%s, expected to be %s, leads to %s', (address, expected, linkId) => {
  expect(parseCopyLink(address, expected)?.linkId).toBe(linkId)
})
