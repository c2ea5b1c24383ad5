import { expect, test, vi } from 'vitest'
import { MissingFileError, retryImport } from './retryImport.ts'

test('a failed import waits for the connection, and gives up once tries with a connection fail, too', async () => {
  vi.useFakeTimers()
  vi.stubGlobal('location', new URL('https://app.example/memo'))
  let isConnected = false
  vi.stubGlobal('fetch', async () => {
    if (!isConnected) throw new TypeError('Failed to fetch')
  })
  const load = vi.fn(() => Promise.reject(new Error('not found')))
  const outcome = retryImport(load).catch(error => error)
  await vi.advanceTimersByTimeAsync(600_000)
  expect(load).toHaveBeenCalledTimes(1)
  isConnected = true
  await vi.runAllTimersAsync()
  expect(await outcome).toBeInstanceOf(MissingFileError)
  expect(load).toHaveBeenCalledTimes(5)
})
