import type { Editor } from '@tiptap/core'
import { afterEach, expect, test } from 'vitest'
import { bytesToBase64 } from '../../../common/base64.ts'
import { setLang } from '../../shell/i18n.ts'
import { openMemo } from '../../testing/testMemo.ts'
import { decodeAnchorLink, encodeAnchorLink } from './anchorLinkFormat.ts'
import { buildAnchorFromRange, resolveAnchorLink } from './anchorLinkPlace.ts'

afterEach(() => document.body.replaceChildren())

const bytesIn = (link: string) =>
  [...atob(link.replaceAll('-', '+').replaceAll('_', '/'))]
    .map(byte => byte.charCodeAt(0).toString(16).padStart(2, '0'))
    .join(' ')

/** The positions of a text that stands in one block. */
function find({ state: { doc } }: Editor, text: string) {
  let range = { from: 0, to: 0 }
  doc.descendants((node, position) => {
    const at = node.isTextblock ? node.textBetween(0, node.content.size, '', '\ufffc').indexOf(text) : -1
    if (at >= 0) range = { from: position + 1 + at, to: position + 1 + at + text.length }
  })
  return range
}

const link = (editor: Editor, range: { from: number; to: number }) =>
  encodeAnchorLink(buildAnchorFromRange(editor.state.doc, range)!)

function open(editor: Editor, text: string): string {
  const { doc } = editor.state
  const target = resolveAnchorLink(doc, decodeAnchorLink(text)!)
  return target ? `${target.level}: ${doc.textBetween(target.from, target.to, ' ')}` : 'miss'
}

test('a link is written in the stored format and read back', () => {
  const editor = openMemo('<p data-id="p1">abc</p>')
  const written = link(editor, { from: 1, to: 4 })
  expect(bytesIn(written)).toBe('02 0a 02 70 31 00 03 03 00 19 98 f2 bb 13 0e f2')
  const ids = ['0b8f5b5e-4c1d-4a55-9d3c-2f7a54c3d1aa', '0B8F5B5E-4C1D-4A55-9D3C-2F7A54C3D1AA', 'é']
  for (const startBlockId of ids)
    for (const endBlockId of [null, ...ids]) {
      const anchor = {
        ...decodeAnchorLink(written)!,
        startBlockId,
        endBlockId,
        startOffset: 300,
        hasAtom: true,
      }
      expect(decodeAnchorLink(encodeAnchorLink(anchor))).toEqual(anchor)
    }
})

test.each([
  ['another version', [1, 0, 0, 0, 0]],
  ['too few bytes', [2, 0, 0]],
  ['a hash that ends too early', [2, 0, 0, 0, 3, 1, 2, 3, 4]],
  ['an endless number', [2, 0, 0x80, 0x80, 0x80, 0x80, 0x80, 1, 0, 0]],
  ['an empty id', [2, 0x0a, 0, 0, 0, 0]],
  ['an id that is no text', [2, 0x0a, 1, 0xff, 0, 0, 0]],
  ['neither id nor hash', [2, 0, 0, 0, 0]],
])('a link with %s is refused', (_fault, bytes) => {
  expect(decodeAnchorLink(bytesToBase64(Uint8Array.from(bytes)))).toBeNull()
})

const MEMO =
  '<p data-id="a">one two three four five six</p><p data-id="b">seven eight nine ten eleven twelve</p>'

test.each<[string, (editor: Editor) => void, string]>([
  ['unchanged', () => {}, 'exact: two three four five six'],
  ['moved', editor => editor.commands.insertContentAt(0, '<p>new</p>'), 'exact: two three four five six'],
  [
    'shifted in its line',
    editor => editor.commands.insertContentAt(1, 'new '),
    'inBlock: two three four five ',
  ],
  [
    'in a block that was written anew',
    editor => editor.commands.setContent('<p data-id="x">so: one two three four five six</p>'),
    'fulltext: two three four five ',
  ],
  ['deleted', editor => editor.commands.setContent('<p data-id="a">two three</p>'), 'miss'],
])('a link finds text that is %s', (_what, change, found) => {
  const editor = openMemo(MEMO)
  const copied = link(editor, find(editor, 'two three four five six'))
  change(editor)
  expect(open(editor, copied)).toBe(found)
})

test('a link leads from one block into another', () => {
  const editor = openMemo(MEMO)
  const range = { from: find(editor, 'six').from, to: find(editor, 'seven').to }
  expect(open(editor, link(editor, range))).toBe('exact: six seven')
})

test('a link to text behind a date works in another language', async () => {
  const editor = openMemo('<p data-id="a">x</p>')
  const date = { type: 'date', attrs: { timestamp: String(Date.UTC(2026, 2, 1, 12)) } }
  editor.commands.insertContentAt(1, [date, { type: 'text', text: ' is the day' }])
  const copied = link(editor, find(editor, 'the day'))
  await setLang('ja')
  const found = open(editor, copied)
  await setLang('en')
  expect(found).toBe('exact: the day')
})

test.each([
  ['picture', 'image', '<img data-id="i" src="/x.png">'],
  ['meeting card', 'aiMeetingNote', `<div data-type="aiMeetingNote" data-meeting='{"cardId":"m"}'></div>`],
])('a link to a %s finds it wherever it has moved, and nothing once it is gone', (_what, type, html) => {
  const editor = openMemo(`${MEMO}${html}`)
  const block = () => {
    let found = { from: -1, to: -1 }
    editor.state.doc.descendants((node, from) => {
      if (node.type.name === type) found = { from, to: from + node.nodeSize }
    })
    return found
  }
  const copied = decodeAnchorLink(link(editor, block()))!
  editor.commands.insertContentAt(0, '<p>new</p>')
  expect(resolveAnchorLink(editor.state.doc, copied)).toEqual({ ...block(), level: 'exact' })
  editor.commands.deleteRange(block())
  expect(resolveAnchorLink(editor.state.doc, copied)).toBeNull()
})
