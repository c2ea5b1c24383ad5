import { beforeEach, expect, test, vi } from 'vitest'
import { GRID_BLOCK_DELETE_META } from '../../../blocks/actions/gridBlocks.ts'
import { recordLocalId } from '../../../editing/yjs/sharedDocument.ts'
import { updateHostProps } from '../../../shell/config/hostConfiguration.ts'
import { Platform } from '../../../shell/platform.ts'
import { openTestContainer } from '../../../testing/testContainer.ts'
import { openSharedMemo } from '../../../testing/testMemo.ts'
import { createDatabaseLifecycle, type LifecycleRequest } from './databaseLifecycle.ts'
import { isTableSuspended } from './lifecycleSuspension.ts'
import { tableIdsIn } from './removedTables.ts'

vi.mock(import('../../ui/block/GridBlock.tsx'), () => ({ default: () => null }) as never)

// The server does what it is asked.
vi.mock(import('./tableServer.ts'), async load => ({
  ...(await load()),
  runGridClipboardAction: async () => {},
}))

const MEMO =
  '<p>one</p><div data-type="gridTable" data-grid-table-id="t1" data-grid-local-id="l1"></div><p>two</p>'

const host = openTestContainer()
let asked: LifecycleRequest[] = []
/** The phases that the host answers. */
let answered: string[] = []

host.container.bus!.on('editor.database.lifecycle.request', message => {
  const request = message as LifecycleRequest
  const { requestId, operationId, phase } = request
  asked.push(request)
  if (answered.includes(phase))
    host.send('editor.database.lifecycle.reply', { requestId, operationId, success: true })
  if (phase === 'open')
    host.send('editor.database.lifecycle.state', { scope: 'scope', suspendedIds: ['stopped'] })
})

const until = (check: () => void) => vi.waitFor(check, 20_000)

beforeEach(() => {
  vi.spyOn(Platform, 'isApp').mockReturnValue(true)
  asked = []
  answered = ['open', 'prepare', 'cancel']
})

const configure = (props: object) =>
  updateHostProps({ documentId: 'id', docLocalId: 'local', gridOfflineScope: 'scope', ...props })

function openMemo() {
  const { editors, copies } = openSharedMemo(1, MEMO)
  recordLocalId(copies[0], 'local')
  return editors[0]
}

test.each([
  ['the id', { documentId: '' }],
  ['the offline scope', { gridOfflineScope: '' }],
])('tables are protected when %s of the memo comes while it is open', async (_what, before) => {
  configure(before)
  const editor = openMemo()
  const lifecycle = createDatabaseLifecycle(editor)
  configure({})
  await lifecycle.prepare(['t1'], 'deleted')
  expect(asked.at(-1)).toMatchObject({ phase: 'prepare', owner: { memoId: 'id', localId: 'local' } })
  expect(isTableSuspended('stopped')).toBe(true)
  configure({ documentId: 'other', docLocalId: 'other' })
  expect(lifecycle.prepare(['t1'], 'deleted')).toBeUndefined()
  lifecycle.destroy()
  editor.destroy()
})

test('a table is released when the app says nothing to its preparation', async () => {
  configure({})
  const editor = openMemo()
  const lifecycle = createDatabaseLifecycle(editor)
  answered = ['open']
  vi.useFakeTimers()
  const prepared = expect(lifecycle.prepare(['t1'], 'deleted')).rejects.toThrow('LIFECYCLE_BRIDGE_TIMEOUT')
  await vi.advanceTimersByTimeAsync(15_000)
  await prepared
  vi.useRealTimers()
  const [prepare, cancel] = asked.slice(-2)
  expect(cancel).toMatchObject({ phase: 'cancel', operationId: prepare.operationId })
  lifecycle.destroy()
  editor.destroy()
})

test('a deletion can be undone, and text typed, while the app is still told of it', async () => {
  configure({})
  const { editors, copies } = openSharedMemo(1, MEMO)
  const [editor] = editors
  recordLocalId(copies[0], 'local')
  // As after opening a memo: its local id is known from the start.
  configure({ documentId: 'renewed' })
  expect(tableIdsIn(editor.state.doc)).toEqual(['t1'])
  const { state, view } = editor
  view.dispatch(state.tr.delete(5, 6).setMeta(GRID_BLOCK_DELETE_META, true))
  await until(() => expect(tableIdsIn(editor.state.doc)).toEqual([]))
  await until(() => expect(asked.at(-1)!.phase).toBe('commit'))
  await until(() => expect(editor.commands.undo()).toBe(true))
  await until(() => expect(tableIdsIn(editor.state.doc)).toEqual(['t1']))
  editor.commands.insertContentAt(2, 'X')
  expect(editor.getText()).toContain('oXne')
  editor.destroy()
})
