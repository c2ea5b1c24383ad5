import { expect, test } from 'vitest'
import { memoLinkPatterns, termPatternHttp } from './linkPatterns.ts'

const found = (pattern: RegExp, text: string) =>
  [...text.matchAll(pattern)].map(match => match.at(-1) ?? match[0])

test.each([
  ['See www.example.com.', ['www.example.com']],
  ['(HTTPS://a.test/b?c=d&e#f), http://!', ['HTTPS://a.test/b?c=d&e#f']],
  ['a.test and me@a.test', []],
])('a note finds the web addresses in %s', (text, addresses) => {
  expect(found(termPatternHttp, text)).toEqual(addresses)
})

test.each([
  ['html', 'url', "http://a.test/b'c,d<br>", ["http://a.test/b'c,d"]],
  ['html', 'www', 'www.a.test/b, www.c.test/d.', ['www.a.test/b', 'www.c.test/d']],
  ['candidate', 'url', "http://a.test/b,c'd", ['http://a.test/b,c']],
  ['match', 'url', 'http://a.test/b,c', ['http://a.test/b']],
  ['match', 'url', 'http://a.test/b?c=d&e? http://f.test/g.', ['http://a.test/b?c=d&e', 'http://f.test/g']],
  ['match', 'url', '见http://a.test/路。请看http://b.test/c，谢谢', ['http://a.test/路', 'http://b.test/c']],
  ['html', 'www', '见www.a.test/b。请看www.c.test，谢谢', ['www.a.test/b', 'www.c.test']],
  ['match', 'url', '(http://a.test/b_(c)). （http://d.test）', ['http://a.test/b_(c)', 'http://d.test']],
  ['html', 'url', '(http://a.test/b_(c)). （http://d.test）', ['http://a.test/b_(c)', 'http://d.test']],
  ['match', 'www', 'http://www.a.test www.b.test, WWW.c.test', ['www.b.test', 'WWW.c.test']],
  ['match', 'email', 'to me.too+x@mail.a.test, @b.test', ['me.too+x@mail.a.test']],
  ['html', 'domain', 'a.test/b 1.2 -c-d.test-', ['a.test', 'c-d.test']],
  ['candidate', 'domain', 'a.test, b.test/c d.test', ['d.test']],
  ['match', 'domain', 'a.test, b.test/c d.test', ['a.test', 'd.test']],
] as const)('a memo finds, as %s, the %s in %s', (form, kind, text, links) => {
  expect(found(memoLinkPatterns[form][kind], text)).toEqual(links)
})
