import { expect, test } from 'vitest'
import { matchPath } from './route.ts'

test.each([
  ['/display', '/display', {}],
  ['/display', '/displays', undefined],
  ['/database/:memoId', '/database/a%20b', { memoId: 'a b' }],
  ['/database/:memoId', '/database/100%', { memoId: '100%' }],
  ['/database/:memoId', '/database/embed/a', undefined],
])('the route %s at %s', (pattern, path, params) => {
  expect(matchPath(pattern, path)).toEqual(params)
})
