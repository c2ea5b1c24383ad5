import '../features.ts'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import * as Y from 'yjs'
import { bytesToBase64 } from '../../../common/base64.ts'
import { LOG_IN_AGAIN } from '../../collab/connection/webSocketConnectionManager.ts'
import { HostPropsProvider } from '../../shell/config/HostPropsProvider.tsx'
import { useEditorStore } from '../../shell/editorStore.ts'
import { navigate } from '../../shell/route.ts'
import { openTestContainer } from '../../testing/testContainer.ts'
import { AppRoutes } from './AppRoutes.tsx'

const initFn = vi.fn(() => new Promise<void>(() => {}))

beforeEach(() => {
  navigate('/')
  vi.clearAllMocks()
  useEditorStore.setState({ initFn, resetFn: () => {}, initEditorContent: async () => {} })
})

afterEach(() => vi.restoreAllMocks())

const openPage = () =>
  render(
    <HostPropsProvider>
      <AppRoutes />
    </HostPropsProvider>,
  )

test('a memo is never opened for writing on the way to its preview', async () => {
  const host = openTestContainer({ _name: 'memo', docLocalId: 'first', route: '/preview' })
  const page = await openPage()
  await expect.element(page.getByLabelText('Memo, read only')).toBeVisible()
  expect(initFn).not.toHaveBeenCalled()
  host.send('props:update:memo', { docLocalId: 'second', route: '/' })
  await expect.poll(() => initFn.mock.calls.length).toBe(1)
})

test('the host can focus the editor before it names a memo', async () => {
  openTestContainer({ _name: 'memo', displayEditor: 'edit' })
  await openPage()
  await expect.poll(() => document.querySelector('#mock-editor')).not.toBeNull()
  const field = document.querySelector<HTMLElement>('#mock-editor .simple-editor')!
  field.focus()
  expect(document.activeElement).toBe(field)
  expect(initFn).not.toHaveBeenCalled()
})

test('a memo that cannot be opened says so and leaves the next one alone', async () => {
  vi.spyOn(console, 'error').mockReturnValue()
  vi.spyOn(console, 'warn').mockReturnValue()
  initFn.mockRejectedValueOnce(new Error('broken'))
  const host = openTestContainer({ _name: 'memo', docLocalId: 'first' })
  const page = await openPage()
  await expect.element(page.getByRole('alert')).toBeVisible()
  host.send('props:update:memo', { docLocalId: 'second' })
  await expect.poll(() => initFn.mock.calls.length).toBe(2)
  expect(page.getByRole('alert').query()).toBeNull()
})

test('a memo whose login the server refuses asks for a new one in place of waiting', async () => {
  const connectionState = { isConnected: false, isConnecting: false, isSynced: null, error: LOG_IN_AGAIN }
  initFn.mockImplementationOnce(async () => useEditorStore.setState({ loading: true, connectionState }))
  openTestContainer({ _name: 'memo', docLocalId: 'first' })
  const page = await openPage()
  await expect.element(page.getByText('Log in again to see this memo')).toBeVisible()
  expect(page.getByRole('progressbar').query()).toBeNull()
  useEditorStore.setState({ connectionState: { ...connectionState, isConnecting: true, error: null } })
  await expect.element(page.getByRole('progressbar')).toBeVisible()
})

test('what the host shows right after it asked for a page to show it on arrives', async () => {
  const host = openTestContainer({ _name: 'memo', docLocalId: 'first', displayEditor: 'display' })
  const page = await openPage()
  host.send('editor.content.set.request', { format: 'html', content: '<h2>Shown</h2>' })
  await expect.element(page.getByRole('heading', { name: 'Shown' })).toBeVisible()
})

test('HTML that the host sends together with the configuration is shown', async () => {
  const host = openTestContainer({ _name: 'memo' })
  const page = await openPage()
  host.send('props:update:memo', { docLocalId: 'first', displayEditor: 'display' })
  host.send('editor.content.set.request', { format: 'html', content: '<h2>At once</h2>' })
  await expect.element(page.getByRole('heading', { name: 'At once' })).toBeVisible()
})

test('a preview whose state is damaged shows the next good one', async () => {
  const host = openTestContainer({
    _name: 'memo',
    docLocalId: 'first',
    route: '/preview',
    stateBase64: 'AAAA////',
  })
  const page = await openPage()
  const memo = new Y.Doc()
  const line = new Y.XmlElement('paragraph')
  memo.getXmlFragment('default').push([line])
  line.push([new Y.XmlText('whole')])
  const stateBase64 = bytesToBase64(Y.encodeStateAsUpdate(memo))
  host.send('props:update:memo', { docLocalId: 'first', route: '/preview', stateBase64 })
  await expect.element(page.getByText('whole')).toBeVisible()
})

test('mind maps open also in a page that only displays them', async () => {
  const host = openTestContainer({ _name: 'memo', docLocalId: 'first', displayEditor: 'display' })
  const page = await openPage()
  host.send('editor.content.set.request', { format: 'html', content: '<div data-type="mindMap"></div>' })
  await expect.poll(() => document.querySelector('.mind-map-preview')).not.toBeNull()
  await userEvent.click(document.querySelector('.mind-map-preview')!)
  await expect.element(page.getByRole('dialog', { name: 'Mind map' })).toBeVisible()
  await page.getByRole('button', { name: 'Close' }).click()
})
