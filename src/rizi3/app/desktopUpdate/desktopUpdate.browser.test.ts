import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { getDownloadThrottle } from './downloadRecord.ts'
import { sharedWindow } from './hostWindow.ts'
import { injectParentRemoteScript } from './parentScripts.ts'
import { resolveDesktopUpdateConfig } from './updateConfig.ts'
import { extractReleaseNotes, versionOf } from './updateInfo.ts'
import { DesktopUpdateStore } from './updateStore.ts'

beforeEach(() => void vi.useFakeTimers({ now: 1_000_000, toFake: ['Date'] }))

afterEach(() => {
  vi.useRealTimers()
  vi.restoreAllMocks()
  localStorage.clear()
  window.__MEMO_DESKTOP_UPDATE_CONFIG__ = undefined
})

const TRUST = { escapeScriptAllowedOrigins: ['https://host.example'], escapeScriptIntegrity: 'sha384-x' }

test('settings override each other, and what the device stores can vouch for no script', () => {
  const stored = {
    title: 'Stored',
    checkDelayMs: 5,
    fromVersions: 'all',
    escapeScriptUrl: 'https://a.example/x.js',
  }
  localStorage.setItem('memo.desktopUpdate.config', JSON.stringify({ ...stored, ...TRUST }))
  window.__MEMO_DESKTOP_UPDATE_CONFIG__ = { title: 'Of the page' }
  expect(resolveDesktopUpdateConfig({ forceUpdate: true })).toMatchObject({
    title: 'Of the page',
    checkDelayMs: 5,
    fromVersions: ['1.6.0'],
    forceUpdate: true,
    escapeScriptUrl: 'https://a.example/x.js',
    escapeScriptAllowedOrigins: [],
    escapeScriptIntegrity: '',
  })
  window.__MEMO_DESKTOP_UPDATE_CONFIG__ = TRUST
  expect(resolveDesktopUpdateConfig()).toMatchObject(TRUST)
})

test('a script gets into the host only from an allowed origin and with its digest', () => {
  vi.spyOn(console, 'warn').mockReturnValue()
  const frame = document.body.appendChild(document.createElement('iframe'))
  const target = frame.contentWindow!
  const script = () => target.document.querySelector('script')
  const load = (url: string, trust = TRUST) => injectParentRemoteScript('test', url, trust, target)
  expect(load('https://other.example/x.js')).toBe(false)
  expect(load('x.js')).toBe(false)
  expect(load('https://host.example/x.js', { ...TRUST, escapeScriptIntegrity: '' })).toBe(false)
  expect(script()).toBeNull()
  expect(load(' https://host.example/x.js ')).toBe(true)
  expect(script()).toMatchObject({ integrity: 'sha384-x', crossOrigin: 'anonymous' })
  expect(load('https://host.example/x.js')).toBe(true)
  expect(target.document.querySelectorAll('script')).toHaveLength(1)
  frame.remove()
})

test('one editor drives the updates and one has the dialog, until they are silent for too long', () => {
  const [first, second] = [new DesktopUpdateStore(), new DesktopUpdateStore()]
  first.reset()
  expect([first.tryAcquireOwner(), second.tryAcquireOwner(), first.tryAcquireOwner()]).toEqual([
    true,
    false,
    true,
  ])
  expect([first.tryAcquireModalOwner(), second.tryAcquireModalOwner()]).toEqual([true, false])
  vi.setSystemTime(1_030_001)
  expect(second.tryAcquireOwner()).toBe(true)
  const { updatedAt } = first.read()
  vi.setSystemTime(1_060_000)
  expect([first.tryAcquireModalOwner(), first.read().updatedAt]).toEqual([true, updatedAt])
  vi.setSystemTime(1_060_001)
  expect(second.tryAcquireModalOwner()).toBe(true)
  first.releaseModalOwner()
  expect(second.isModalOwnedBySelf()).toBe(true)
  for (const store of [first, second]) store.dispose()
})

test('people are left alone for five minutes after a download', () => {
  const record = (text: string) =>
    sharedWindow().localStorage.setItem('memo.desktopUpdate.lastDownloadAt', text)
  record(String(1_000_000 - 299_000))
  expect(getDownloadThrottle()).toEqual({ throttled: true, lastAt: 701_000, remainingMs: 1000 })
  record(String(1_000_000 - 300_000))
  expect(getDownloadThrottle()).toMatchObject({ throttled: false, remainingMs: 0 })
  record('abc')
  expect(getDownloadThrottle()).toEqual({ throttled: false, lastAt: 0, remainingMs: 0 })
})

test('both updaters are understood', () => {
  expect(extractReleaseNotes({ releaseNotes: [{ note: 'a' }, 'b', { x: 1 }] })).toEqual(['a', 'b'])
  expect(extractReleaseNotes({ versionLog: 'one' })).toEqual(['one'])
  expect([{ info: { version: '2' } }, { releaseName: '3' }, null].map(versionOf)).toEqual([
    '2',
    '3',
    undefined,
  ])
})
