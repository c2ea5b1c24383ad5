/*
 * Plays a host and a collaborator around one memo in a real browser. `open` renders
 * `useCompatDialog` for a memo and then merges newer content into it through Yjs; tests answer as
 * the host with `host.send` and read the outcome from the store, the dialog and `host.emitted`.
 * Timers and `Date` are faked, so waits end only when a test moves the clock, mostly through
 * `pass`. The last tests call the reply parser and the report limiter directly, without a memo.
 */
import { act } from 'react'
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { render } from 'vitest-browser-react'
import * as Y from 'yjs'
import { appendContent } from '../../../../devhost/services/collaboration/content.ts'
import { base64ToBytes } from '../../../common/base64.ts'
import type { ContentNode } from '../../editing/content/sample.ts'
import { createInitialEditorState, useEditorStore } from '../../shell/editorStore.ts'
import { openTestContainer } from '../../testing/testContainer.ts'
import { openSharedMemo } from '../../testing/testMemo.ts'
import { blockWriteBack } from '../binding/newerContent.ts'
import type { ContentChangedEvent } from '../saving/contentDraftController.ts'
import { documentAttachManager } from '../saving/documentAttachManager.ts'
import { allowCompatReport } from './compatReports.ts'
import { guardUnknownTypes } from './guardUnknownTypes.ts'
import { parseUpgradeAvailabilityReply } from './upgradeAvailability.ts'
import { useCompatDialog } from './useCompatDialog.tsx'

const host = openTestContainer({ _name: 'memo' })

beforeEach(() => {
  // `Date` has to move together with the timers, because the report window and the least checking
  // time are worked out from `Date.now()`. What isn't listed stays real.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'setInterval', 'clearInterval', 'Date'] })
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  // A `compatBlocked` left over from an earlier test would make the guard block the next memo as
  // soon as it mounts.
  useEditorStore.setState(createInitialEditorState())
  host.emitted.length = 0
  for (const event in host.replies) delete host.replies[event]
  localStorage.clear()
})

afterEach(() => {
  vi.useRealTimers()
  vi.restoreAllMocks()
  document.body.replaceChildren()
})

const text = (value: string, mark: string): ContentNode => ({
  type: 'paragraph',
  content: [{ type: 'text', text: value, marks: [{ type: mark }] }],
})

const Page = ({ memo }: { memo: Parameters<typeof useCompatDialog>[1] }) => useCompatDialog('doc', memo)

/** Opens a memo to which somebody with a newer build adds a block. */
async function open(newer: ContentNode) {
  // The two arrays belong together: `editors[0]` shows the document `copies[0]`.
  const { editors, copies } = openSharedMemo(1, '<p>one</p>')
  // With `synced` true the guard looks for unknown attributes at once instead of waiting for the
  // `synced` event.
  const provider = { synced: true, disconnect: vi.fn(), on: vi.fn(), off: vi.fn() }
  const memo = { editor: editors[0], yDoc: copies[0], provider: provider as never }
  // Rendered before the newer block exists, so the guard has to notice a change in an open memo,
  // not find it in its first scan.
  const page = await render(<Page memo={memo} />)
  const other = new Y.Doc()
  // The other copy starts from the same state, so that its block merges in beside the paragraph.
  Y.applyUpdate(other, Y.encodeStateAsUpdate(copies[0]))
  appendContent(other, [newer])
  act(() => Y.applyUpdate(copies[0], Y.encodeStateAsUpdate(other), 'other'))
  return { ...page, editor: editors[0], provider }
}

/**
 * The async variant lets promises settle between timers, and `act` applies the state updates that
 * follow from them.
 */
const pass = (time: number) => act(() => vi.advanceTimersByTimeAsync(time))

// The third column is the name that blocks the memo, or null where it stays editable.
// `neon--abcdefgh` is told as `neon`, while `bold--abcdefgh` comes down to a mark that the schema
// has.
test.each<[string, ContentNode, string | null]>([
  ['a block of a newer build', { type: 'hologram' }, 'hologram'],
  ['a mark of a newer build', text('glow', 'neon--abcdefgh'), 'neon'],
  ['a mark that is stored under a longer key', text('plain', 'bold--abcdefgh'), null],
  ['an attribute of a newer build', { type: 'paragraph', attrs: { mood: 'calm' } }, null],
])('%s', async (_what, newer, blocks) => {
  const { editor, provider } = await open(newer)
  const { compatBlocked, unknownNodeInfo } = useEditorStore.getState()
  expect([compatBlocked, unknownNodeInfo?.name ?? null]).toEqual([blocks !== null, blocks])
  expect(editor.isEditable).toBe(blocks === null)
  expect(provider.disconnect).toHaveBeenCalledTimes(blocks ? 1 : 0)
})

test('what was written right before goes to the host, whose copy is the only one of it', async () => {
  const { editors, copies } = openSharedMemo(1, '<p>one</p>')
  const [editor] = editors
  onTestFinished(guardUnknownTypes({ editor, yDoc: copies[0] }))
  documentAttachManager.attach('memo', copies[0], null)
  onTestFinished(() => documentAttachManager.leave('memo'))
  // Position 4 is right behind `one`: the paragraph opens at 0 and its letters fill 1 to 3. The
  // clock stands still from here on, so no timer can send the draft.
  editor.commands.insertContentAt(4, ' two')
  blockWriteBack(copies[0], { name: 'hologram', kind: 'node' })
  const drafts = host.emitted.filter(({ event }) => event === 'editor.content.changed')
  const kept = new Y.Doc()
  // Yjs updates can be applied repeatedly, so it doesn't matter if drafts overlap.
  for (const { payload } of drafts) {
    const { memoContentVo } = payload as unknown as ContentChangedEvent
    Y.applyUpdate(kept, base64ToBytes(memoContentVo.stateBase64))
  }
  expect(kept.getXmlFragment('default').toString()).toContain('one two')
})

test('the person can go on reading, as soon as the question for an update had its time', async () => {
  const { getByRole, container } = await open({ type: 'hologram' })
  const button = getByRole('button', { name: /^Continue/ })
  for (const label of ['Continue (3)', 'Continue (2)', 'Continue (1)']) {
    await expect.element(button).toHaveTextContent(label)
    await expect.element(button).toBeDisabled()
    await pass(1000)
  }
  await expect.element(button).toBeEnabled()
  // Together with the three seconds above this makes 5000 ms, after which `useUpgradeAvailability`
  // takes silence for an available update.
  await pass(2000)
  await expect.element(getByRole('radio', { name: 'Update for this memo' })).toBeChecked()
  await getByRole('radio', { name: 'Read without updating' }).click()
  await button.click()
  expect(container.ownerDocument.querySelector('.richkit-dialog')).toBeNull()
})

// `isTakenUp` accepts code 0 because it is falsy, and refuses -1 or `success: false`. With no
// reply, the request gives up after its 30,000 ms.
test.each<[string, { code?: number; success?: boolean } | undefined, number]>([
  ['takes up closes the dialog', { code: 0 }, 0],
  ['refuses is told as such', { success: false }, 0],
  ['refuses with a number is told as such', { code: -1 }, 0],
  ['forgets is told as such', undefined, 30_000],
])('an update that the host %s', async (_what, reply, patience) => {
  const { getByRole } = await open({ type: 'hologram' })
  host.send('editor.upgrade.check.response', { hasUpdate: true })
  // An answer that comes at once is held back until 800 ms have gone by.
  await pass(1000)
  await getByRole('radio', { name: 'Update everything' }).click()
  await getByRole('button', { name: 'Continue' }).click()
  const asked = host.emitted.find(({ event }) => event === 'editor.upgrade.request')
  const unknownNode = { name: 'hologram', kind: 'node' }
  expect(asked?.payload).toMatchObject({ reason: 'unknown-node', scope: 'all', unknownNode })
  if (reply) act(() => host.send('editor.upgrade.response', reply))
  await pass(patience)
  const dialog = getByRole('alertdialog')
  if (reply?.code === 0) return expect(dialog.query()).toBeNull()
  await expect.element(dialog).toHaveTextContent("The update hasn't started")
  await getByRole('button', { name: 'Got it' }).click()
  expect(dialog.query()).toBeNull()
})

test('whoever chose to go on reading is not led to an update by a late answer', async () => {
  const { getByRole } = await open({ type: 'hologram' })
  await getByRole('radio', { name: 'Read without updating' }).click()
  // Longer than the 5000 ms of patience, so the timeout's answer arrives after the choice was
  // made.
  await pass(6000)
  await expect.element(getByRole('radio', { name: 'Update for this memo' })).not.toBeChecked()
  await getByRole('button', { name: 'Continue' }).click()
  expect(host.emitted.some(({ event }) => event === 'editor.upgrade.request')).toBe(false)
})

test('with the newest build it only says what is missing, and reports that once', async () => {
  const { getByRole } = await open({ type: 'hologram' })
  host.send('editor.upgrade.check.response', { hasUpdate: false })
  await pass(1000)
  await expect.element(getByRole('alertdialog')).toHaveTextContent(/doesn't know: hologram/)
  expect(getByRole('radio').query()).toBeNull()
  // Leaves time for a second report, which would make the count below fail.
  await pass(1000)
  expect(host.emitted.filter(({ event }) => event === 'telemetry.report')).toHaveLength(1)
})

// The first candidate that reads as `true` or `false` wins: `data.hasUpdate`, `data`, `hasUpdate`,
// then the reply itself. If none does, an update is assumed.
test.each([
  [{ data: { hasUpdate: 'false' } }, { hasUpdate: false, reason: 'app' }],
  [
    { data: false, remoteVersion: '2' },
    { hasUpdate: false, remoteVersion: '2', reason: 'app' },
  ],
  [true, { hasUpdate: true, reason: 'app' }],
  [{ foo: 1 }, { hasUpdate: true, reason: 'app:unrecognized' }],
  [undefined, { hasUpdate: true, reason: 'app:unrecognized' }],
])('the reply %o means %o', (reply, meaning) => expect(parseUpgradeAvailabilityReply(reply)).toEqual(meaning))

test('the same thing is reported once in its time, also after a reload', () => {
  expect([allowCompatReport('a', 1000), allowCompatReport('a', 1000)]).toEqual([true, false])
  vi.advanceTimersByTime(1001)
  expect(allowCompatReport('a', 1000)).toBe(true)
  const [key] = Object.keys(localStorage)
  // `b` was never reported in this page, so only the stored record can refuse it, as after a
  // reload.
  localStorage.setItem(key, JSON.stringify({ b: Date.now() }))
  expect(allowCompatReport('b', 1000)).toBe(false)
})
