/*
 * Checks the link helpers together, from finding addresses in plain text to writing them into
 * deltas and HTML. Most cases are tables of an input and its expected result, and the addresses in
 * them are short so that each row shows one rule. The finders, the delta and the HTML functions
 * are tested through their exported entry points.
 */
import Delta from 'quill-delta'
import { expect, test } from 'vitest'
import { findMemoLinkCandidates, findMemoLinkMatches } from './findLinks.ts'
import { linkifyMemoDelta, normalizeURL } from './linkifyDelta.ts'
import { enhanceMemoUrlPreview, linkifyMemoHtml } from './linkifyHtml.ts'
import { formatMemoLinkText } from './linkText.ts'

test.each([
  ['write to me@mail.a.test now', ['email me@mail.a.test']],
  ['http://a.test/b, www.c.test; d.test!', ['url http://a.test/b', 'www www.c.test', 'domain d.test']],
  ['http://a.test/www.b.test and user@www.c.test', ['url http://a.test/www.b.test', 'email user@www.c.test']],
  ['<a href="http://a.test">b.test</a> c.test', ['domain c.test']],
])('the links in %s', (text, links) => {
  expect(findMemoLinkMatches(text).map(link => `${link.type} ${link.url}`)).toEqual(links)
  for (const link of findMemoLinkMatches(text)) {
    // The position is counted back from the end of the match, so it has to fit even where a
    // pattern takes in characters before the address.
    expect(text.startsWith(link.url, link.position)).toBe(true)
  }
})

test('candidates of several kinds may overlap', () => {
  expect(findMemoLinkCandidates('www.a.test').map(link => link.type)).toEqual(['www', 'domain'])
  expect(findMemoLinkCandidates(undefined)).toEqual([])
})

// In the second row a.test/a-very-long-first-part has 29 characters, so 22 of them and three dots
// make up the 25. The third row shows that a slash inside a query ends the text too.
test.each([
  ['https://www.a.test/one/two/three', {}, 'a.test/one'],
  ['https://a.test/a-very-long-first-part/b', { maxLength: 25 }, 'a.test/a-very-long-fir...'],
  ['https://a.test/one?b=c/d', {}, 'a.test/one?b=c'],
  ['a.test/one', { preferDomain: true }, 'a.test'],
  ['https://', { fallbackText: '' }, 'Link'],
])('%s with %o shows as %s', (address, options, text) => {
  expect(formatMemoLinkText(address, options)).toBe(text)
})

const link = (address: string, text: string) => `<a href="${address}" target="_blank">${text}</a>`

// A row with undefined expects its HTML back unchanged, because the default of the second
// parameter steps in. The c.test/d stays plain since a domain followed by a slash is not taken as
// a whole one.
test.each([
  ['<p>http://a.test/b</p>', `<p>${link('http://a.test/b', 'a.test/b')}</p>`],
  [
    'www.a.test b.test c.test/d',
    `${link('http://www.a.test', 'a.test')} ${link('http://b.test', 'b.test')} c.test/d`,
  ],
  ['me@a.test', link('mailto:me@a.test', 'me@a.test')],
  ['<img src="http://a.test/b.png">', undefined],
  ['<a href="http://a.test">http://a.test</a>', undefined],
  ['<i style="background: red url(http://a.test/b.png)">c</i>', undefined],
  ['<p class="is-audio" x="http://a.test">c</p>', undefined],
  ['<svg xmlns="http://a.test/svg"><a name="me@a.test"></a></svg>', undefined],
  [`<i style="background: url('http://a.test/b.png')">c</i>`, undefined],
  ['http://a.test/b/c&nbsp;word', `${link('http://a.test/b/c', 'a.test/b')}&nbsp;word`],
  ['<p class="is-file">http://a.test</p>', undefined],
])('linking the HTML %s', (html, linked = html) => {
  expect(linkifyMemoHtml(html)).toBe(linked)
})

// Listed addresses get their anchors first, and the general linking that follows must leave both
// the anchors' attributes and their texts alone.
test('a preview card names the addresses that it lists', () => {
  const card = '<div class="is-urlpreview" id="a"><ul><li>https://a.test/b/c</li><li>d.test</li></ul></div>'
  const item = (address: string, text: string) =>
    `<li class="url-item-highlight"><a href="${address}" title="${address}" target="_blank" class="url-preview-link">${text}</a></li>`
  expect(enhanceMemoUrlPreview(card)).toBe(
    `<div class="is-urlpreview url-preview-enhanced" id="a"><ul>${item('https://a.test/b/c', 'a.test/b')}${item('http://d.test', 'd.test')}</ul></div>`,
  )
})

// The scheme is looked for before the @, so a web address with an @ in its path does not become
// mail. Only the scheme is put in lower case: the B of the path stays.
test.each([
  ['https://a.test/me@b.test', 'https://a.test/me@b.test'],
  ['me@a.test', 'mailto:me@a.test'],
  ['www.a.test/@me', 'http://www.a.test/@me'],
  ['Https://a.test/B', 'https://a.test/B'],
  ['httpd.test', 'http://httpd.test'],
  ['tel:123', 'tel:123'],
])('%s leads to %s', (text, address) => {
  expect(normalizeURL(text)).toBe(address)
})

// Three kinds of ops are covered: formatted text that is split, text that already has a link and
// keeps its target, and an embed, which has no text to search.
test('a text is split at its addresses and keeps its formats', () => {
  const bold = { bold: true }
  const delta = new Delta()
    .insert('see www.a.test or me@a.test.', bold)
    .insert('b.test', { link: 'http://c.test' })
    .insert({ customImage: {} })
  expect(linkifyMemoDelta(delta)).toEqual(
    new Delta()
      .insert('see ', bold)
      .insert('www.a.test', { ...bold, link: 'http://www.a.test' })
      .insert(' or ', bold)
      .insert('me@a.test', { ...bold, link: 'mailto:me@a.test' })
      .insert('.', bold)
      .insert('b.test', { link: 'http://c.test' })
      .insert({ customImage: {} }),
  )
})

test('a long hostile text does not hold up the page', () => {
  // No result is compared, as only the time counts. Each part is repeated 100,000 times, which
  // would take a pattern that backtracks over the repeats far too long.
  for (const part of ['a', 'a.', 'a-', '1.1', 'www.', 'a@']) findMemoLinkMatches(part.repeat(100_000))
})
