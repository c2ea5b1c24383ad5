/*
 * Runs harmful and ordinary HTML through `cleanHtml` and `cleanBody` and compares what is left. It
 * needs a browser, because the filter works on parsed elements, style declarations and rules. The
 * exact comparisons therefore include how the browser writes styles back.
 */
import { expect, test } from 'vitest'
import { cleanBody, cleanHtml } from './cleanHtml.ts'

// Styles are judged property by property: `background-image` may load a picture, `cursor` may not.
// `--a` goes for its backslash, while `cursor: var(--a)` names no loading function and stays. With
// `var(--a,)` in the `mask` shorthand its parts read as empty, so they go too.
test.each([
  ['a script', '<p>a<script>x()</script></p>', '<p>a</p>'],
  ['a handler', '<img src="a.png" onerror="x()">', '<img src="a.png">'],
  ['a page change', '<meta http-equiv="refresh" content="0;url=//evil.test"><p>a</p>', '<p>a</p>'],
  ['another base for addresses', '<base href="//evil.test"><a href="b">a</a>', '<a href="b">a</a>'],
  ['a script link', '<a href="java\tscript:x()">a</a>', '<a>a</a>'],
  ['a form but not its text', '<form action="//evil.test"><b>a</b></form>', '<b>a</b>'],
  ['a frame', '<iframe src="//evil.test"></iframe>a', 'a'],
  ['a page of frames', '<frameset><frame src="//evil.test"></frameset>', ''],
  [
    'an address behind a pointer, but not a background picture',
    '<p style="cursor: url(//evil.test), auto; background-image: url(//a.test/b.png)">a</p>',
    '<p style="background-image: url(&quot;//a.test/b.png&quot;);">a</p>',
  ],
  [
    'a hidden spelling of an address',
    '<p style="--a: u\\72l(&quot;//evil.test&quot;); cursor: var(--a)">a</p>',
    '<p style="cursor: var(--a);">a</p>',
  ],
  [
    'an address beside a variable',
    '<p style="mask: url(//evil.test) var(--a,); color: red">a</p>',
    '<p style="color: red;">a</p>',
  ],
  [
    'the start of a film',
    '<video src="a.mp4" autoplay></video>',
    '<video src="a.mp4" preload="none"></video>',
  ],
])('takes away %s', (_name, html, clean) => {
  // These rows hold for each kind, though each has its own purifier and profile.
  for (const kind of ['mail', 'note', 'memo'] as const) expect(cleanHtml(html, kind)).toBe(clean)
})

test("a mail keeps its styles, also those of Outlook, without anything that they'd load", () => {
  const mail = `<html><head><style><!--
    @import url(//evil.test/a.css);
    @font-face { font-family: a; src: url(//evil.test/a.woff) }
    p.MsoNormal { margin: 0px; background: url(//evil.test/a.png) }
    b { background: url(//evil.test/c.png) var(--a,) } i { background: var(--b) }
    @media (max-width: 600px) { td { display: block } a[href*=secret] { content: url(//evil.test/b) } }
    @media (prefers-color-scheme: dark) { p { color: white } }
  --></style></head><body bgcolor="#eeeeee" onload="x()"><p class="MsoNormal">a</p></body></html>`
  // `cleanHtml` returns only the inside of the body, so the body's own attributes need this call.
  const body = cleanBody(mail, 'mail')
  expect(body.getAttributeNames()).toEqual(['bgcolor'])
  expect(body.querySelector('p')!.className).toBe('MsoNormal')
  // In a sheet not even backgrounds may load, unlike in a `style` attribute. The rule for `b`
  // loses its background because an address stands beside the variable; the one for `i` has the
  // variable alone and keeps it.
  const css = body.querySelector('style')!.textContent
  expect(css).toContain('margin: 0px')
  expect(css).toContain('td { display: block; }')
  expect(css).toContain('background: var(--b)')
  expect(css).not.toMatch(/evil|white/)
})

test('a picture of a note keeps its error hook, and no other one', () => {
  const hook = '<img src="a.png" onerror="errorImg(this)">'
  expect(cleanHtml(hook, 'note')).toBe(hook)
  expect(cleanHtml(hook, 'mail')).toBe('<img src="a.png">')
  // The hook is compared as a whole text, so anything added to it makes it an ordinary handler,
  // which is dropped.
  expect(cleanHtml('<img src="a.png" onerror="errorImg(this);x()">', 'note')).toBe('<img src="a.png">')
  expect(cleanHtml('<p onerror="errorImg(this)">a</p>', 'note')).toBe('<p>a</p>')
})

test('pictures and links keep the schemes of the app', () => {
  const html = '<img src="file:///a.png"><img src="data:image/png;base64,AA"><a href="orvik://memo/1">a</a>'
  expect(cleanHtml(html, 'mail')).toBe(html)
})
