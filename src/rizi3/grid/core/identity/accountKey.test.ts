import { afterEach, expect, test, vi } from 'vitest'
import { forgetHostProps, updateHostProps } from '../../../shell/config/hostConfiguration.ts'
import { getGridCacheKey } from './accountKey.ts'

afterEach(() => {
  forgetHostProps()
  vi.unstubAllGlobals()
  vi.restoreAllMocks()
})

test.each([
  ['the account of the host', { accountId: 'account', userId: 'user' }, 'account'],
  ['the account in the address', { userId: 'user' }, 'address', '?gridCacheKey=address'],
  ['the user, where the host names no account', { userId: 'user' }, 'user'],
  ['nobody, without a user', {}, ''],
])('tables are kept for %s', (_who, configuration, key, search = '') => {
  vi.spyOn(console, 'log').mockImplementation(() => {})
  vi.stubGlobal('location', { search })
  updateHostProps(configuration)
  expect(getGridCacheKey()).toBe(key)
})
