import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { CookieStorage, ExpiringLocalStorage } from './expiringStorage.ts'

const DAY = 86_400_000

// Files that ran before in the same browser leave what they stored.
beforeEach(() => localStorage.clear())

afterEach(() => {
  vi.useRealTimers()
  vi.restoreAllMocks()
})

test('local storage forgets a text when its days are over', () => {
  vi.useFakeTimers()
  ExpiringLocalStorage.setItem('kept', 'a')
  ExpiringLocalStorage.setItem('short', 'b', 1)
  vi.advanceTimersByTime(DAY)
  expect(ExpiringLocalStorage.getItem('short')).toBe('b')
  vi.advanceTimersByTime(1)
  expect(ExpiringLocalStorage.getItem('short')).toBeNull()
  expect({ ...localStorage }).toEqual({ kept: 'a' })
})

test('a cookie gives back any text, unless its name stands for two', () => {
  CookieStorage.setItem('name', 'a; b=ü')
  expect(CookieStorage.getItem('name')).toBe('a; b=ü')
  expect(CookieStorage.getItem('nam')).toBeNull()
  CookieStorage.removeItem('name')
  expect(CookieStorage.getItem('name')).toBeNull()
  vi.spyOn(document, 'cookie', 'get').mockReturnValue('name=1; other=2; name=3')
  expect(CookieStorage.getItem('name')).toBeNull()
})

test('a browser that refuses is no reason to fail', () => {
  const log = vi.spyOn(console, 'error').mockReturnValue()
  vi.spyOn(Storage.prototype, 'setItem').mockImplementation(() => {
    throw new DOMException('full', 'QuotaExceededError')
  })
  ExpiringLocalStorage.setItem('a', 'b', 1)
  expect(ExpiringLocalStorage.getItem('a')).toBeNull()
  expect(log).toHaveBeenCalledOnce()
})
