import type { HocuspocusProvider } from '@hocuspocus/provider'
import { type Editor, getSchema } from '@tiptap/core'
import StarterKit from '@tiptap/starter-kit'
import { ySyncPluginKey } from '@tiptap/y-tiptap'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import * as Y from 'yjs'
import * as base64 from '../../../common/base64.ts'
import { hostBus } from '../../shell/bus/hostBus.ts'
import { normalizeHostProps } from '../../shell/config/hostProps.ts'
import { createInitialEditorState, useEditorStore } from '../../shell/editorStore.ts'
import { type ConnectionEvent, connectionManager } from '../connection/webSocketConnectionManager.ts'
import { DRAFT_DELAY } from './contentDraftController.ts'
import { DocumentAttachManager } from './documentAttachManager.ts'
import { SAVED_DELAY, SAVING_TIMEOUT } from './saveStateController.ts'

let emitted: [string, Record<string, unknown>][] = []
let manager: DocumentAttachManager
let tell: (event: ConnectionEvent) => void
let memo: Y.Doc
let isViewOnly: boolean

beforeEach(() => {
  vi.useFakeTimers()
  useEditorStore.setState(createInitialEditorState())
  emitted = []
  vi.spyOn(hostBus, 'emit').mockImplementation((name, payload) => void emitted.push([name, { ...payload }]))
  isViewOnly = false
  manager = new DocumentAttachManager()
  manager.init(
    {
      subscribe(listener) {
        tell = listener
        return () => {}
      },
    },
    { isViewOnly: () => isViewOnly },
  )
  memo = new Y.Doc()
})

afterEach(() => {
  vi.useRealTimers()
  vi.restoreAllMocks()
})

const PROVIDER = {} as HocuspocusProvider
const attach = (yDoc = memo, localId = 'memo') =>
  tell({ type: 'document:attached', localId, yDoc, provider: PROVIDER })
const unsynced = (number: number) => tell({ type: 'unsyncedChanges', localId: 'memo', number })

/** Types as an editor does; the sync client counts it first. */
function type(word: string, yDoc = memo) {
  unsynced(1)
  yDoc.transact(() => {
    const line = new Y.XmlElement('paragraph')
    line.insert(0, [new Y.XmlText(word)])
    yDoc.getXmlFragment('default').insert(0, [line])
  }, ySyncPluginKey)
}

/** What the host heard since the last look. */
function heard() {
  const heard = emitted.map(([name, payload]) => {
    if (name === 'editor.ws.status') return payload.saveState
    if (name === 'editor.user.edited') return 'edited'
    const { isDraft, draftReason, contentChanged } = payload
    return { isDraft, hasReason: draftReason !== null, contentChanged }
  })
  emitted = []
  return heard
}

const DRAFT = { isDraft: true, hasReason: true, contentChanged: true }
const SAFE = { isDraft: false, hasReason: false, contentChanged: false }

test('fast typing: one "saving", one draft after it, and its second report once the server has it', () => {
  attach()
  for (const letter of 'abc') type(letter)
  expect(heard()).toEqual(['edited', 'saving', 'edited', 'edited'])
  vi.advanceTimersByTime(DRAFT_DELAY)
  const state = emitted[0][1].memoContentVo as { stateBase64: string }
  expect(heard()).toEqual([DRAFT])
  const copy = new Y.Doc()
  Y.applyUpdate(copy, base64.base64ToBytes(state.stateBase64))
  expect(copy.getXmlFragment('default').toString()).toBe(memo.getXmlFragment('default').toString())

  unsynced(0)
  vi.advanceTimersByTime(SAVED_DELAY)
  expect(heard()).toEqual(['saved'])
  vi.advanceTimersByTime(DRAFT_DELAY)
  expect(heard()).toEqual([SAFE])
  unsynced(0)
  vi.advanceTimersByTime(60_000)
  expect(heard()).toEqual([])
})

test('the whole memo is encoded only when it changed since the last report', () => {
  const encode = vi.spyOn(base64, 'bytesToBase64')
  attach()
  type('a')
  type('b')
  expect(encode).not.toHaveBeenCalled()
  vi.advanceTimersByTime(DRAFT_DELAY)
  unsynced(0)
  vi.advanceTimersByTime(DRAFT_DELAY)
  expect(heard()).toContainEqual(SAFE)
  expect(encode).toHaveBeenCalledTimes(1)
})

test('an edit acknowledged just before the connection ends is in the copy of the host, and still "saved"', () => {
  attach()
  type('a')
  unsynced(0)
  tell({ type: 'beforeDestroy', localId: 'memo' })
  tell({ type: 'detached', localId: 'memo', yDoc: memo })
  vi.advanceTimersByTime(SAVED_DELAY)
  attach()
  vi.advanceTimersByTime(SAVED_DELAY)
  expect(heard()).toEqual(['edited', 'saving', { ...SAFE, contentChanged: true }, 'saved'])
})

test('without an acknowledgement "saving" ends, and the edit stays pending', () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  attach()
  type('a')
  vi.advanceTimersByTime(SAVING_TIMEOUT)
  expect(emitted.at(-1)![1]).toMatchObject({ saveState: 'idle', hasPendingLocalEdit: true })
  unsynced(0)
  expect(emitted.at(-1)![1]).toMatchObject({ saveState: 'idle', hasPendingLocalEdit: false })
})

test('leaving a memo sends its draft, and its last reports carry its own id', () => {
  attach()
  type('a')
  tell({ type: 'beforeDestroy', localId: 'memo' })
  expect(heard()).toEqual(['edited', 'saving', DRAFT])
  tell({ type: 'detached', localId: 'memo', yDoc: memo })
  vi.spyOn(connectionManager, 'getStateSnapshot').mockReturnValue({
    ...connectionManager.getState(),
    localId: 'next',
    isConnected: true,
  })
  attach(new Y.Doc(), 'next')
  expect(emitted.map(([, payload]) => payload)).toMatchObject([
    { localId: 'memo', saveState: 'idle', status: 'disconnected' },
  ])
  vi.advanceTimersByTime(60_000)
  expect(emitted).toHaveLength(1)
})

test('a draft that comes due after the host moved on is dropped', () => {
  const warned = vi.spyOn(console, 'warn').mockImplementation(() => {})
  attach()
  type('a')
  heard()
  useEditorStore.setState({ hostProps: { docLocalId: 'next' } as never })
  vi.advanceTimersByTime(DRAFT_DELAY)
  expect(heard()).toEqual([])
  expect(warned).toHaveBeenCalledWith('[content] 丢弃跨文档 stale draft emit', expect.anything())
})

test('a state that the host has already is not sent', () => {
  attach()
  type('a')
  heard()
  const stateBase64 = base64.bytesToBase64(Y.encodeStateAsUpdate(memo))
  useEditorStore.setState({ hostProps: { stateBase64 } as never })
  vi.advanceTimersByTime(DRAFT_DELAY)
  expect(heard()).toEqual([])
})

test('a draft that comes back with the configuration is reported once more when the server has it', () => {
  attach()
  type('text')
  vi.advanceTimersByTime(DRAFT_DELAY)
  const stateBase64 = base64.bytesToBase64(Y.encodeStateAsUpdate(memo))
  useEditorStore.setState({ hostProps: normalizeHostProps({ docLocalId: 'memo', stateBase64 }) })
  heard()
  unsynced(0)
  vi.advanceTimersByTime(DRAFT_DELAY)
  expect(heard()).toContainEqual(SAFE)
})

test('the summary never ends in half an emoji', () => {
  const schema = getSchema([StarterKit])
  const doc = schema.node('doc', null, schema.node('paragraph', null, schema.text(`a${'😀'.repeat(150)}`)))
  useEditorStore.setState({ yDoc: memo, editor: { state: { doc } } as Editor })
  attach()
  type('word')
  vi.advanceTimersByTime(DRAFT_DELAY)
  expect(emitted.at(-1)?.[1].summary).toBe(`a${'😀'.repeat(99)}`)
})

test('without a connection every edit is a draft', () => {
  manager.attach('memo', memo, null)
  const offline = (word: string) =>
    memo.transact(() => memo.getXmlFragment('default').insert(0, [new Y.XmlElement(word)]), ySyncPluginKey)
  offline('a')
  vi.advanceTimersByTime(DRAFT_DELAY)
  expect(heard()).toEqual(['edited', 'saving', DRAFT])
  expect(manager.hasPendingLocalDraft('memo', memo)).toBe(true)
  expect(manager.hasPendingLocalDraft('memo', new Y.Doc())).toBeUndefined()
})

test.each<[string, (yDoc: Y.Doc) => void]>([
  ['others', yDoc => Y.applyUpdate(yDoc, Y.encodeStateAsUpdate(withText()), PROVIDER)],
  [
    'the host',
    yDoc =>
      yDoc.transact(() => yDoc.getXmlFragment('default').insert(0, [new Y.XmlElement('x')]), 'host.set'),
  ],
  [
    'somebody who may only read',
    yDoc => {
      isViewOnly = true
      type('a', yDoc)
    },
  ],
  [
    'the editor, into an empty memo',
    yDoc =>
      yDoc.transact(
        () => yDoc.getXmlFragment('default').insert(0, [new Y.XmlElement('paragraph')]),
        ySyncPluginKey,
      ),
  ],
])('changes by %s are no edits', (_who, change) => {
  attach()
  change(memo)
  vi.advanceTimersByTime(60_000)
  expect(heard()).toEqual([])
})

function withText() {
  const other = new Y.Doc()
  other.getXmlFragment('default').insert(0, [new Y.XmlText('x')])
  return other
}

test('losing the right to edit ends "saving"', () => {
  attach()
  type('a')
  heard()
  isViewOnly = true
  manager.syncViewOnly()
  manager.syncViewOnly()
  expect(heard()).toEqual(['idle'])
})

test('while newer content blocks the memo, nothing is reported', () => {
  attach()
  type('a')
  useEditorStore.setState({ compatBlocked: true })
  unsynced(1)
  heard()
  vi.advanceTimersByTime(DRAFT_DELAY)
  tell({ type: 'beforeDestroy', localId: 'memo' })
  expect(heard()).toEqual([])
})

test('a page that may end gives the host its last words, once', () => {
  attach()
  type('last words')
  heard()
  manager.flush()
  expect(heard()).toEqual([DRAFT])
  manager.flush()
  vi.advanceTimersByTime(DRAFT_DELAY)
  expect(heard()).toEqual([])

  unsynced(0)
  manager.flush()
  vi.advanceTimersByTime(DRAFT_DELAY)
  expect(heard()).toEqual(['saved', SAFE])
})

test('a new memo is reported with the id that the server gives it while it is open', () => {
  useEditorStore.setState({ docLocalId: 'memo' })
  attach()
  const reportedId = () => {
    type('word')
    vi.advanceTimersByTime(DRAFT_DELAY)
    return emitted.findLast(([name]) => name === 'editor.content.changed')?.[1].docId
  }
  expect(reportedId()).toBeUndefined()
  const { setHostProps } = useEditorStore.getState()
  setHostProps(normalizeHostProps({ docLocalId: 'memo', documentId: 'server-1' }))
  expect(reportedId()).toBe('server-1')
  // The next memo opens for itself.
  setHostProps(normalizeHostProps({ docLocalId: 'other', documentId: 'server-2' }))
  expect(useEditorStore.getState().documentId).toBe('server-1')
})
