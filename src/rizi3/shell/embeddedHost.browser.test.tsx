import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { render } from 'vitest-browser-react'
import { openTestContainer, type TestContainer } from '../testing/testContainer.ts'
import { hostBus } from './bus/hostBus.ts'
import { HostPropsProvider } from './config/HostPropsProvider.tsx'
import { getHostProps, useHostProps } from './config/hostConfiguration.ts'
import type { OfflineIntake } from './config/hostPropsSources.ts'
import { useTranslate } from './i18n.ts'
import { subscribeHostTokenPush, tokenRefresh } from './services/tokenRefresh.ts'
import { currentAccessToken, getStoredToken, resetStoredToken } from './services/tokens.ts'
import { startHost } from './startHost.ts'

let host: TestContainer

beforeEach(() => {
  vi.spyOn(console, 'log').mockReturnValue()
  host = openTestContainer({ _name: 'memo-1', docLocalId: 'first', lang: 'ja-JP', token: 'secret-1' })
})

afterEach(() => {
  vi.useRealTimers()
  vi.restoreAllMocks()
})

function Memo() {
  const translate = useTranslate()
  return (
    <p>
      {useHostProps()?.docLocalId} {translate('memo.meeting.summary.status.unknown')}
    </p>
  )
}

test('configuration and language follow the container that the editor lives in', async () => {
  const offline: OfflineIntake = { handleOfflineFlushRequest: vi.fn(), syncGridOfflineScope: vi.fn() }
  startHost()
  const page = await render(
    <HostPropsProvider offline={offline}>
      <Memo />
    </HostPropsProvider>,
  )
  await expect.element(page.getByText('first 要約の状態を確認できませんでした。')).toBeVisible()
  expect(host.emitted).toContainEqual({
    event: 'subapp:ready',
    payload: { gridOfflineProtocol: 1, _source: 'memo-1' },
  })
  const traces = [{ ...localStorage }, document.cookie, vi.mocked(console.log).mock.calls]
  expect(JSON.stringify(traces)).not.toContain('secret-1')

  host.send('props:update:memo-1', { docLocalId: 'second', _source: 'desktop' })
  host.send('props:update:memo-2', { docLocalId: 'somebody else’s' })
  host.send('host:lang-change', 'zh-CN')
  await expect.element(page.getByText('second 无法确认摘要状态。')).toBeVisible()
  expect(document.documentElement.lang).toBe('zh')
  expect(offline.syncGridOfflineScope).toHaveBeenCalledTimes(2)

  const current = getHostProps()
  host.send('props:update:memo-1', { docLocalId: 'second', _source: 'desktop', _sentAt: 7 })
  expect(getHostProps()).toBe(current)

  const reply = vi.fn()
  host.send('editor.offline.flush.request:memo-1', { requestId: 'r' }, reply)
  expect(offline.handleOfflineFlushRequest).toHaveBeenCalledWith('memo-1', { requestId: 'r' }, reply)

  await page.unmount()
  host.send('props:update:memo-1', { docLocalId: 'third' })
  expect(getHostProps()).toBeNull()
})

test('a listener hears what is meant for it until it leaves, event by event', () => {
  const heard: unknown[] = []
  const listener = (payload: unknown) => heard.push(payload)
  hostBus.on('toolbar.command.block', listener)
  const leaveAtomic = hostBus.on('toolbar.command.atomic', listener)
  const press = (event: string, commandId: string, _source?: string) =>
    host.send(event, { commandId, payload: {}, _source })

  press('toolbar.command.block', 'for everybody')
  press('toolbar.command.block', 'for another memo', 'memo-2')
  leaveAtomic()
  press('toolbar.command.atomic', 'too late')
  press('toolbar.command.block', 'for this one', 'memo-1')
  hostBus.off('toolbar.command.block', listener)
  press('toolbar.command.block', 'too late')
  expect(heard).toMatchObject([{ commandId: 'for everybody' }, { commandId: 'for this one' }])
})

test('a page that ends leaves nothing on the bus of its container, unless it may come back', () => {
  const listener = vi.fn()
  hostBus.on('toolbar.command.block', listener)
  for (const persisted of [true, false]) {
    dispatchEvent(new PageTransitionEvent('pagehide', { persisted }))
    host.send('toolbar.command.block', { commandId: 'h1', payload: {} })
  }
  expect(listener).toHaveBeenCalledTimes(1)
})

test('whoever needs a new token shares the renewal that runs, and a forced one follows it', async () => {
  vi.spyOn(console, 'warn').mockReturnValue()
  host.replies['auth.token.update'] = { token: 'secret-2' }
  const first = tokenRefresh()
  const beside = tokenRefresh()
  const joined = tokenRefresh({ joinInFlight: true })
  const forced = tokenRefresh({ joinInFlight: true, forceRefresh: true })
  expect(await Promise.all([first, beside, joined, forced])).toEqual([
    'secret-2',
    null,
    'secret-2',
    'secret-2',
  ])
  expect(host.emitted.map(({ payload }) => payload)).toEqual([
    { _source: 'memo-1' },
    { forceRefresh: true, _source: 'memo-1' },
  ])
  expect(getStoredToken()).toBe('secret-2')
  resetStoredToken()
  expect([getStoredToken(), currentAccessToken()]).toEqual([null, 'secret-2'])
})

test('a host that stays silent blocks no later renewal', async () => {
  vi.useFakeTimers()
  vi.spyOn(console, 'error').mockReturnValue()
  const onError = vi.fn()
  const silent = tokenRefresh({ forceRefresh: true, onError })
  await vi.advanceTimersByTimeAsync(29_999)
  expect(onError).not.toHaveBeenCalled()
  await vi.advanceTimersByTimeAsync(1)
  expect(await silent).toBeNull()
  expect(onError).toHaveBeenCalledWith(new Error('Host token request timed out'))
  host.replies['auth.token.update'] = { token: 'secret-3' }
  expect(await tokenRefresh()).toBe('secret-3')
})

test('tokens that the host pushes are handed on, whatever else arrives', () => {
  const tokens: string[] = []
  const leave = subscribeHostTokenPush(token => tokens.push(token))
  host.send('auth.token.update', { token: 'bare' })
  host.send('auth.token.update', { payload: { token: 'wrapped' } })
  host.send('auth.token.update', { token: 5 })
  leave()
  host.send('auth.token.update', { token: 'late' })
  expect(tokens).toEqual(['bare', 'wrapped'])
})
