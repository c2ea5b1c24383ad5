import { afterEach, expect, test } from 'vitest'
import { openMemo } from '../../testing/testMemo.ts'
import { contentAs, loadMarkdown } from './contentAs.ts'

afterEach(() => document.body.replaceChildren())

const link = (href: string) => ({
  type: 'paragraph',
  content: [{ type: 'text', text: 'a', marks: [{ type: 'link', attrs: { href } }] }],
})

test.each([
  ['a link', link('https://a.example/b c(d)'), '[a](https://a.example/b%20c%28d%29)'],
  ['a link that runs a script', link(' java\nscript:alert(1)'), 'a'],
  ['a link to a page', link('data:text/html,<script>alert(1)</script>'), 'a'],
  [
    'a file that runs a script',
    { type: 'fileCard', attrs: { url: 'javascript:alert(1)', fileName: 'b' } },
    '📎 b',
  ],
  ['a file without an address', { type: 'fileCard', attrs: { fileName: 'b' } }, '📎 b'],
  [
    'code that holds a fence',
    { type: 'codeBlock', attrs: { language: 'markdown' }, content: [{ type: 'text', text: '```\na\n```' }] },
    '````markdown\n```\na\n```\n````',
  ],
  [
    'a line that was split before a blank, and an empty line within a paragraph',
    {
      type: 'blockquote',
      content: [
        { type: 'paragraph', content: [{ type: 'text', text: ' two' }] },
        {
          type: 'paragraph',
          content: [
            { type: 'text', text: 'a' },
            { type: 'hardBreak' },
            { type: 'hardBreak' },
            { type: 'text', text: 'b' },
          ],
        },
      ],
    },
    '> two\n>\n> a  \n> <br>b',
  ],
  [
    'a picture whose name ends in a link',
    { type: 'image', attrs: { src: 'https://a.example/b (1).png', alt: 'c](javascript:alert(1)) [d' } },
    '![c\\](javascript:alert(1)) \\[d](https://a.example/b%20%281%29.png)',
  ],
  [
    'a message whose address ends in a link',
    { type: 'messageLinkBlot', attrs: { href: 'https://a.example/\n\n[b](javascript:alert(1))' } },
    expect.stringMatching(/^\[.*\]\(<https:\/\/a\.example\/%0A%0A\[b\]\(javascript:alert\(1\)\)>\)$/),
  ],
])('the Markdown of %s', async (_name, block, expected) => {
  await loadMarkdown()
  const memo = openMemo()
  memo.commands.setContent({ type: 'doc', content: [block, { type: 'paragraph' }] })
  expect(contentAs(memo, 'markdown').trim()).toEqual(expected)
})

const MEETING = { summaryContent: '# Plan\n\n- one\n- **two**', notesContentText: 'Lift' }

test.each([
  ['the source of a diagram', 'codeDiagram', { src: 'a --> b' }, '<pre>a --&gt; b</pre>'],
  [
    'the topics of a mind map',
    'mindMap',
    { data: { nodeData: { topic: 'a', children: [{ topic: 'b' }, { topic: 'c' }] } } },
    '<ul><li>a<ul><li>b</li><li>c</li></ul></li></ul>',
  ],
  ['a message of an older app', 'customBlot', { html: '<div>Mei: <b>Hi</b></div>' }, 'Mei: Hi'],
  [
    'the lines of a meeting',
    'aiMeetingNote',
    MEETING,
    '<p>Meeting notes</p><p># Plan</p><p>- one</p><p>- **two**</p><p>Lift</p>',
  ],
])('other programs paste %s', (_name, type, attrs, expected) => {
  const memo = openMemo()
  memo.commands.setContent({ type: 'doc', content: [{ type, attrs }, { type: 'paragraph' }] })
  const html = new DOMParser().parseFromString(contentAs(memo, 'html'), 'text/html')
  expect(html.querySelector('[data-type]')!.innerHTML).toBe(expected)
})

test('other programs paste the summary of a meeting as the card shows it', async () => {
  await import('../../recording/card/summaryDocument.ts')
  const memo = openMemo()
  memo.commands.setContent({ type: 'doc', content: [{ type: 'aiMeetingNote', attrs: MEETING }] })
  const html = new DOMParser().parseFromString(contentAs(memo, 'html'), 'text/html')
  expect(html.querySelector('h1')!.textContent).toBe('Plan')
  expect([...html.querySelectorAll('li')].map(({ textContent }) => textContent)).toEqual(['one', 'two'])
  expect(html.querySelector('strong')!.textContent).toBe('two')
})
