import { expect, test, vi } from 'vitest'
import { readDevUrlHostProps } from '../config/devUrlHostProps.ts'
import { validateDiffInput } from '../config/diffInput.ts'
import { normalizeHostProps } from '../config/hostProps.ts'
import { detectEnv } from '../environment.ts'
import { type TextKey, toAppLocale, translate } from '../i18n.ts'
import { getEventTypeByCommandId } from './commandRouting.ts'
import { readMessage } from './receivedMessage.ts'

test.each([
  ['editor.block.heading', 'toolbar.command.block'],
  ['editor.indent.adjust', 'toolbar.command.block'],
  ['editor.insert.subpageIndex', 'toolbar.command.atomic'],
  ['editor.insert.subpageIndexes', 'editor.insert.subpageIndexes'],
  ['editor.insert.mathBlock', 'toolbar.command.atomic'],
  ['editor.insert.file', 'editor.insert.file'],
  ['editor.comment.visibility', 'toolbar.command.atomic'],
  ['editor.comment.close.input', 'editor.comment.close.input'],
  ['auth.token.update', 'auth.token.update'],
])('the command %s reaches the editor as %s', (command, event) =>
  expect(getEventTypeByCommandId(command)).toBe(event),
)

test('a command without a name reaches nobody', () => {
  const warn = vi.spyOn(console, 'warn').mockReturnValue()
  expect(getEventTypeByCommandId(3000)).toBeUndefined()
  expect(warn).toHaveBeenCalledWith('getEventTypeByCommandId command not string', 3000)
})

const ATOMIC = 'toolbar.command.atomic'
test.each<[title: string, event: string, message: unknown, payload: unknown, requestId?: string]>([
  [
    'native',
    'editor.editable',
    { id: '1', type: 0, cmdId: 'editor.editable', params: { a: 1 } },
    { a: 1 },
    '1',
  ],
  ['native and empty', 'editor.ask', { id: '1', type: 0, cmdId: 'editor.ask' }, {}, '1'],
  [
    'native with its fields at the top',
    'editor.editable',
    { id: '1', type: 0, cmdId: 'editor.editable', a: 1 },
    { a: 1 },
    '1',
  ],
  ['wrapped', 'editor.editable', { payload: { a: 1 }, _source: 'memo' }, { a: 1 }],
  ['wrapped beside others', 'editor.ask', { payload: { a: 1 }, requestId: 'r', _sentAt: 7 }, { a: 1 }, 'r'],
  ['bare', 'editor.editable', { a: 1, _source: 'memo' }, { a: 1 }],
  ['left empty in part', 'editor.ask', { params: { a: 1, b: null } }, { a: 1 }],
  ['for a database, where null empties a cell', 'editor.grid.value.commit', { value: null }, { value: null }],
  ['bare with an id', 'editor.done', { id: 'block' }, { id: 'block' }],
  ['a text', 'editor.name', 'Memo', 'Memo'],
  ['nothing', 'HostRequestUpload', null, {}],
  [
    'a native button',
    ATOMIC,
    { id: '1', cmdId: 'x', params: { a: 1 } },
    { commandId: 'x', payload: { a: 1 } },
    '1',
  ],
  [
    'a container button',
    ATOMIC,
    { commandId: 'x', payload: { a: 1 }, invokeSource: 'host' },
    { commandId: 'x', payload: { a: 1 }, invokeSource: 'host' },
  ],
  [
    'a container button with its fields at the top',
    ATOMIC,
    { commandId: 'x', id: 'a' },
    { commandId: 'x', payload: { id: 'a' } },
  ],
])('a listener gets the bare payload of a message that is %s', (_title, event, message, payload, requestId) =>
  expect(readMessage(event, message)).toEqual([payload, requestId]),
)

test('a host configuration becomes exact', () => {
  const empty = normalizeHostProps()
  expect(empty).toMatchObject({
    deviceType: 0,
    displayEditor: 'edit',
    editMode: 'normal',
    isPC: false,
    token: '',
    docLocalId: '',
    userUniId: '_',
    userColor: expect.stringMatching(/^#[\da-f]{6}$/),
  })
  expect(empty).not.toHaveProperty('cardId')
  expect(normalizeHostProps({}).userColor).toBe(empty.userColor)
  expect(normalizeHostProps({ auth: '', displayEditor: '', editMode: '', route: null })).toEqual(empty)
  expect(
    normalizeHostProps({ isPC: true, device: 'iPhone', userId: 7, deviceId: 'd', scene: 'web' }),
  ).toMatchObject({
    isPC: false,
    userId: '7',
    userUniId: '7_d',
    scene: 'web',
  })
})

const version = { snapshotBase64: 'AA==', version: 1 }
test.each([
  ['text', undefined, 'INVALID_JSON', undefined],
  [{ localId: '' }, undefined, 'MISSING_FIELD', 'localId'],
  [{ localId: 'a', prevSnapshot: 'AA==' }, undefined, 'MISSING_FIELD', 'prevSnapshot'],
  [
    { localId: 'a', prevSnapshot: version, snapshot: { ...version, version: '2' } },
    undefined,
    'MISSING_FIELD',
    'snapshot.version',
  ],
  [
    { localId: 'a', prevSnapshot: { ...version, by: 'x' }, snapshot: version, more: 1 },
    { localId: 'a', prevSnapshot: version, snapshot: version },
  ],
])('versions to compare: %o', (payload, data, code?: string, field?: string) =>
  expect(validateDiffInput(payload)).toEqual(
    data ? { valid: true, error: null, data } : { valid: false, error: { code, field }, data: null },
  ),
)

test.each([
  ['dev-memo.orvik.com', 'DEV'],
  ['TEST-memo.orvik.com', 'TEST'],
  ['uat-memo.orvik.com', 'UAT'],
  ['dev-memo.example.com', 'PROD'],
  ['localhost', 'DEV'],
  ['', 'PROD'],
])('the page host "%s" means %s', (host, env) => expect(detectEnv(host)).toBe(env))

test.each([
  ['memo.orvik.com', '?user_name=Eve&ws_url=wss://evil', null],
  ['dev-memo.orvik.com', '?doc_name=Plan', null],
  ['dev-memo.orvik.com', '?user_name=Ann&ws_url=ws://a', { userName: 'Ann', wsUrl: 'ws://a', device: 'PC' }],
])('at %s the address %s stands in for the host only where developers work', (hostname, search, props) => {
  vi.stubEnv('DEV', false)
  vi.stubGlobal('location', { hostname, search })
  const found = readDevUrlHostProps()
  if (props) expect(found).toMatchObject(props)
  else expect(found).toBeNull()
  vi.unstubAllEnvs()
  vi.unstubAllGlobals()
})

test.each([
  ['zh-Hant', 'zh'],
  ['JA', 'ja'],
  ['fr', 'en'],
  [undefined, 'en'],
])('a host that speaks %s is answered in %s', (language, locale) =>
  expect(toAppLocale(language)).toBe(locale),
)

test('a text without a translation shows its key', () =>
  expect(translate('memo.not.there' as TextKey, { count: 1 })).toBe('memo.not.there'))
