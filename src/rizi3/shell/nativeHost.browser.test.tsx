import { Editor } from '@tiptap/core'
import StarterKit from '@tiptap/starter-kit'
import { beforeAll, expect, test, vi } from 'vitest'
import { render } from 'vitest-browser-react'
import type { NativeMessage, NativeResult } from '../../bridge/messages.ts'
import { hostBus } from './bus/hostBus.ts'
import { HostPropsProvider } from './config/HostPropsProvider.tsx'
import { getHostProps, useHostProps } from './config/hostConfiguration.ts'
import { followHostProps } from './config/hostPropsSources.ts'
import { useEditorStore } from './editorStore.ts'
import { i18n } from './i18n.ts'
import { getContacts, subscribeContacts } from './services/contacts.ts'
import { showHostToast } from './services/hostToast.ts'
import { requestServer } from './services/requestServer.ts'
import { reportTelemetry } from './services/telemetry.ts'
import { startHost } from './startHost.ts'

const asked: NativeMessage[] = []
const answers: Record<string, NativeResult> = {
  'editor.request.systemInfo': { code: 0, data: { language: 'zh-Hans' } },
  'editor.request.contacts': {
    code: 0,
    data: {
      list: [
        { userId: 'mei', fullName: '陈美玲' },
        { userId: 'bot', fullName: null, headImgThumbnailUrl: null, searchInfo: { name: null } },
        { fullName: 'nobody' },
      ],
    },
  },
}

/** What the app sends, as text. */
function command(cmdId: string, params?: object) {
  window.vesk.onMessage(JSON.stringify({ id: `app-${cmdId}`, type: 0, cmdId, params }))
}

function Memo() {
  const props = useHostProps()
  return <p>{props ? `${props.docLocalId} ${props.route ?? ''}` : 'waiting'}</p>
}

beforeAll(async () => {
  vi.spyOn(console, 'log').mockReturnValue()
  vi.spyOn(console, 'warn').mockReturnValue()
  Object.defineProperty(navigator, 'userAgent', { get: () => 'Mozilla (Linux; Android 14) Orvik/3' })
  window.android = {
    onMessage(text) {
      const message: NativeMessage = JSON.parse(text)
      asked.push(message)
      const res = answers[message.cmdId]
      if (res)
        queueMicrotask(() => window.vesk.onMessage({ id: message.id, type: 1, cmdId: message.cmdId, res }))
    },
  }
  await import('../../bridge/pageSdk.ts')
})

test('what the app sends before the editor is there is not lost', async () => {
  const isShown = vi.fn()
  subscribeContacts(isShown)
  command('diff.show', {
    localId: 'memo-1',
    prevSnapshot: { snapshotBase64: 'AA==', version: 1 },
    snapshot: { snapshotBase64: 'AQ==', version: 2 },
  })
  command('editor.config', { docLocalId: 'memo-1', currentStateBase64: 'Ag==', token: 'secret-1' })

  startHost()
  const page = await render(
    <HostPropsProvider>
      <Memo />
    </HostPropsProvider>,
  )
  await expect.element(page.getByText('memo-1 /diff')).toBeVisible()
  expect(getHostProps()).toMatchObject({ prevSnapshot: 'AA==', snapshot: 'AQ==', currentStateBase64: 'Ag==' })
  expect(i18n.language).toBe('zh')
  expect(isShown).toHaveBeenCalledOnce()
  expect(getContacts()).toEqual([
    { id: 'mei', label: '陈美玲', avatar: '' },
    { id: 'bot', label: 'bot', avatar: '' },
  ])

  command('editor.config', { docLocalId: 'memo-2' })
  await expect.element(page.getByText('memo-2')).toBeVisible()
  expect(JSON.stringify(vi.mocked(console.log).mock.calls)).not.toContain('secret-1')
})

test('versions of another memo are shown without the content of the one before', () => {
  const versions = {
    prevSnapshot: { snapshotBase64: 'AA==', version: 1 },
    snapshot: { snapshotBase64: 'AQ==', version: 2 },
  }
  const end = followHostProps()
  command('editor.config', { docLocalId: 'memo-a', documentId: '7', stateBase64: 'Ag==', userId: 'anna' })
  command('diff.show', { localId: 'memo-a', ...versions })
  expect(getHostProps()).toMatchObject({ docLocalId: 'memo-a', documentId: '7', stateBase64: 'Ag==' })
  command('diff.show', { localId: 'memo-b', ...versions })
  expect(getHostProps()).toMatchObject({
    docLocalId: 'memo-b',
    documentId: '',
    userId: 'anna',
    snapshot: 'AQ==',
  })
  expect(getHostProps()).not.toHaveProperty('stateBase64')
  end()
})

test('a command reaches every listener of its event, with the id that its answer needs', () => {
  vi.spyOn(console, 'error').mockReturnValue()
  const heard = vi.fn()
  const leaveFirst = hostBus.on('toolbar.command.block', () => {
    throw new Error('a fault of the first listener')
  })
  const leaveSecond = hostBus.on('toolbar.command.block', heard)
  command('editor.block.heading', { level: 2 })
  leaveFirst()
  leaveSecond()
  command('editor.block.heading', { level: 3 })
  expect(heard.mock.calls).toEqual([
    [{ commandId: 'editor.block.heading', payload: { level: 2 } }, 'app-editor.block.heading'],
  ])
})

test('the page and every memo on it have the least height that the app asks for', () => {
  const [open, next] = [1, 2].map(() => new Editor({ element: null, extensions: [StarterKit] }))
  open.mount(document.body)
  useEditorStore.getState().setEditor(open)
  for (const minHeight of [640, 0, '900']) command('editor.content.minHeight', { minHeight })
  useEditorStore.getState().setEditor(next)
  next.mount(document.body)
  const heights = [document.body, open.view.dom, next.view.dom].map(element => element.style.minHeight)
  expect(heights).toEqual(['640px', '640px', '640px'])
})

test('events leave over the bridge', () => {
  asked.length = 0
  showHostToast('')
  showHostToast('Copied', 'success')
  reportTelemetry({ category: 'editor', type: 'Broken', scene: 'test', severity: 'warning', errmsg: 'x' })
  expect(asked).toMatchObject([
    { cmdId: 'editor.show.toast', params: { title: 'Copied', type: 'success' } },
    { cmdId: 'telemetry.report', params: { type: 'Broken' } },
  ])
})

test.each([
  [
    'an answer',
    { code: 0, data: { statusCode: 0, data: { code: 0, msg: '', data: [1] } } },
    { code: 0, data: [1] },
  ],
  ['a refusal', { code: 0, data: { statusCode: 403, data: { code: 7, msg: 'no' } } }, { code: 7, msg: 'no' }],
  ['a false success', { code: 0, data: { statusCode: 500, data: { code: 0 } } }, { code: -1 }],
  ['no server', { code: -1, message: 'offline' }, { code: -1, msg: 'offline', data: null }],
  ['something else', { code: 0, data: { statusCode: 0, data: '<html>' } }, { code: -1, msg: 'no answer' }],
])('a request to the server ends with %s', async (_title, answer, envelope) => {
  answers[1100] = answer
  expect(await requestServer({ url: '/note/list', method: 'POST', data: { a: 1 } })).toMatchObject(envelope)
  expect(asked.at(-1)).toMatchObject({
    cmdId: 1100,
    params: { url: '/note/list', method: 'POST', data: { a: 1 } },
  })
})
