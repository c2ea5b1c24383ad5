import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { ApiEnvelope } from '../model/answer.ts'
import { configureGrid, type ServerRequest } from '../runtime.ts'
import { waitForCacheKey } from './accountKey.ts'
import { resolveTableId } from './resolveTableId.ts'
import { readRowInitMode, resolveRowInitMode } from './rowInitMode.ts'
import {
  type IdentityResult,
  startTableIdentity,
  stopTableIdentity,
  subscribeTableIdentity,
  tableIdentityStatus,
} from './tableIdentity.ts'
import { lookupTableId, rememberTableId } from './tableIds.ts'

let account = ''
let requests: Record<string, unknown>[]
let answer: () => ApiEnvelope | Promise<ApiEnvelope>
let results: IdentityResult[]
let end: () => void

const success = (data: unknown = { id: 'table' }): ApiEnvelope => ({ code: 0, msg: '', data })
const parent = { embedded: true, parentLocalId: 'memo' }

beforeEach(() => {
  vi.useFakeTimers()
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  const kept = new Map<string, string>()
  vi.stubGlobal('localStorage', {
    getItem: (key: string) => kept.get(key) ?? null,
    setItem: (key: string, value: string) => kept.set(key, value),
  })
  vi.stubGlobal('navigator', { onLine: true })
  account = 'ada'
  requests = []
  results = []
  answer = success
  configureGrid({
    get cacheKey() {
      return account
    },
    async request({ data }: ServerRequest) {
      requests.push(data as Record<string, unknown>)
      return answer()
    },
  })
  end = subscribeTableIdentity(result => results.push(result))
})
afterEach(() => {
  end()
  vi.useRealTimers()
  vi.unstubAllGlobals()
  vi.restoreAllMocks()
})

test('two views of a new block ask once, and the answer lasts', async () => {
  expect(resolveRowInitMode(account, 'twice')).toBe('server')
  expect(await Promise.all([resolveTableId('twice', parent), resolveTableId('twice', parent)])).toEqual([
    'table',
    'table',
  ])
  expect(requests).toHaveLength(1)
  expect(requests[0]).toMatchObject({ localId: 'twice', initializeGridRows: true, parentLocalId: 'memo' })
  expect(requests[0]).not.toHaveProperty('title')
  expect(lookupTableId('twice')).toBe('table')
})

test('who makes the first rows is decided once, when the block is made', () => {
  vi.stubGlobal('navigator', { onLine: false })
  expect(resolveRowInitMode(account, 'offline')).toBe('local')
  vi.stubGlobal('navigator', { onLine: true })
  expect(resolveRowInitMode(account, 'offline')).toBe('local')
  expect(resolveRowInitMode('', 'offline')).toBe('local')
  expect(readRowInitMode(account, 'unknown')).toBeUndefined()
})

test('asks until there is a table, also when an answer never comes, but not after a refusal', async () => {
  answer = () => {
    throw new Error('no connection')
  }
  startTableIdentity('late', parent)
  await vi.advanceTimersByTimeAsync(0)
  answer = () => success({})
  await vi.advanceTimersByTimeAsync(10_000)
  expect(tableIdentityStatus('late')).toEqual({ terminal: false, pending: true })
  answer = () => new Promise(() => {})
  await vi.advanceTimersByTimeAsync(60_000)
  answer = success
  await vi.advanceTimersByTimeAsync(120_000)
  expect(results).toEqual([{ localId: 'late', tableId: 'table', terminal: false }])

  answer = () => ({ code: 40300, msg: 'no', data: null })
  startTableIdentity('refused', parent)
  await vi.advanceTimersByTimeAsync(600_000)
  expect(results.slice(1)).toEqual([{ localId: 'refused', tableId: '', terminal: true }])
  const asked = requests.length
  answer = success
  startTableIdentity('refused', parent)
  await vi.advanceTimersByTimeAsync(0)
  expect(requests).toHaveLength(asked + 1)
  expect(results.at(-1)).toEqual({ localId: 'refused', tableId: 'table', terminal: false })
})

test('a block is only resolved under the account that it was made in', async () => {
  account = ''
  startTableIdentity('block', parent)
  await vi.advanceTimersByTimeAsync(5000)
  expect(requests).toEqual([])
  account = 'ada'
  answer = () => {
    // Somebody else signs in while the answer is on its way.
    account = 'ben'
    return success()
  }
  await vi.advanceTimersByTimeAsync(5000)
  expect([requests.length, results, lookupTableId('block')]).toEqual([1, [], ''])
  account = 'ada'
  answer = success
  await vi.advanceTimersByTimeAsync(60_000)
  expect(results).toHaveLength(1)
  stopTableIdentity('block')
})

test('what was learnt before the account was known joins it, and no other', () => {
  account = ''
  rememberTableId('early', 'table-1')
  account = 'cleo'
  expect(lookupTableId('early')).toBe('table-1')
  account = 'ben'
  expect(lookupTableId('early')).toBe('')
  account = 'cleo'
  expect(lookupTableId('early')).toBe('table-1')
})

test('waits for the account, but not for ever', async () => {
  account = ''
  const late = waitForCacheKey(1000)
  const never = waitForCacheKey(100)
  await vi.advanceTimersByTimeAsync(500)
  account = 'ada'
  await vi.advanceTimersByTimeAsync(500)
  expect([await late, await never]).toEqual(['ada', undefined])
})
