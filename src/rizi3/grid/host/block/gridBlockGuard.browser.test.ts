import type { Editor } from '@tiptap/core'
import { NodeSelection } from '@tiptap/pm/state'
import fc from 'fast-check'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { randomRuns } from '../../../../common/testing/randomRuns.ts'
import { deleteBlockAt } from '../../../blocks/actions/blockRange.ts'
import { GRID_GUARD_BYPASS_META } from '../../../blocks/actions/gridBlocks.ts'
import { updateHostProps } from '../../../shell/config/hostConfiguration.ts'
import { openTestContainer } from '../../../testing/testContainer.ts'
import { openSharedMemo } from '../../../testing/testMemo.ts'
import { tableIdsIn } from './removedTables.ts'

// The tables themselves aren't part of this.
vi.mock(import('../../ui/block/GridBlock.tsx'), () => ({ default: () => null }) as never)

vi.mock(import('../../core/session/gridSessions.ts'), async load => {
  const module = await load()
  return { ...module, sendUnsentTables: vi.fn(module.sendUnsentTables) }
})

interface Asked {
  url: string
  data: { ids?: string[]; tableId?: string; action?: string }
  answer(code: number, data?: unknown): void
}

/** The server's tables. Each request waits until somebody lets it through. */
function serveTables(...ids: string[]) {
  const tables = new Map(ids.map(id => [id, 'live']))
  const waiting: Asked[] = []
  let copies = 0
  openTestContainer({ documentId: 'memo' }).container.request = ({ url, data }) =>
    new Promise(resolve => {
      const answer = (code: number, content?: unknown) => resolve({ code, msg: '', data: content ?? null })
      waiting.push({ url, data: data as Asked['data'], answer })
    })

  function carryOut({ url, data: { ids = [], tableId = '', action } }: Asked): unknown {
    const verb = url.split('/').at(-1)
    if (verb === 'copy') {
      tables.set(`copy${++copies}`, 'live')
      return { tableId: `copy${copies}`, localId: `local${copies}`, title: 'Copy' }
    }
    const comesBack = verb === 'restore' || (verb === 'undo') === (action !== 'PASTE')
    for (const id of [...ids, tableId]) if (tables.has(id)) tables.set(id, comesBack ? 'live' : 'gone')
    return null
  }
  return {
    tables,
    /** Answers what an editor asks. False when it asks nothing. */
    async answer(editor: Editor, how: 'done' | 'refused' | 'lost' = 'done') {
      const isBusy = () => editor.storage.gridBlockGuard.controller!.isBusy()
      while (isBusy() && !waiting.length) await new Promise(requestAnimationFrame)
      const next = waiting.shift()
      if (!next) return false
      if (how === 'refused') next.answer(40300)
      else next.answer(how === 'done' ? 0 : -1, carryOut(next))
      await new Promise(requestAnimationFrame)
      return true
    },
  }
}

const tableAt = (editor: Editor, by: number) => {
  const places: number[] = []
  editor.state.doc.descendants((node, position) => {
    if (node.type.name === 'gridTable') places.push(position)
  })
  return places.length ? places[by % places.length] : undefined
}

function select(editor: Editor, by: number): boolean {
  const place = tableAt(editor, by)
  if (place === undefined) return false
  const { tr, doc } = editor.state
  editor.view.dispatch(tr.setSelection(NodeSelection.create(doc, place)))
  return true
}

function cutSelection({ view }: Editor) {
  const clipboardData = new DataTransfer()
  view.dom.dispatchEvent(new ClipboardEvent('cut', { clipboardData, cancelable: true, bubbles: true }))
}

const DOINGS: Record<string, (editor: Editor, by: number) => unknown> = {
  delete(editor, by) {
    const place = tableAt(editor, by)
    if (place !== undefined) deleteBlockAt(editor, place)
  },
  cut(editor, by) {
    if (select(editor, by)) cutSelection(editor)
  },
  paste(editor, by) {
    editor.commands.setTextSelection(1 + (by % 3))
    editor.view.pasteHTML('<div data-type="gridTable" data-grid-table-id="t1" data-grid-local-id="l1"></div>')
  },
  undo: editor => editor.commands.undo(),
  redo: editor => editor.commands.redo(),
  type: (editor, by) => editor.commands.insertContentAt(1 + (by % 2), 'x'),
}

const MEMO = `<p>one</p><div data-type="gridTable" data-grid-table-id="t1" data-grid-local-id="l1"></div>
<p>two</p><div data-type="gridTable" data-grid-table-id="t2" data-grid-local-id="l2"></div><p>three</p>`

beforeEach(() => {
  updateHostProps({ documentId: 'memo', docLocalId: 'memo', userId: 'ada' })
  vi.spyOn(console, 'warn').mockReturnValue()
})
afterEach(() => vi.restoreAllMocks())

test('a database goes once the server has deleted its table, also where somebody typed meanwhile', async () => {
  const server = serveTables('t1', 't2')
  const { editors, synchronise } = openSharedMemo(2, MEMO)
  const [ada, ben] = editors
  DOINGS.delete(ada, 0)
  expect(tableIdsIn(ada.state.doc)).toEqual(['t1', 't2'])
  ben.commands.insertContentAt(2, 'X')
  synchronise()
  await server.answer(ada)
  expect(tableIdsIn(ada.state.doc)).toEqual(['t2'])
  expect(ada.getText()).toContain('oXne')

  ada.commands.undo()
  expect(tableIdsIn(ada.state.doc)).toEqual(['t2'])
  await server.answer(ada)
  expect(tableIdsIn(ada.state.doc)).toEqual(['t1', 't2'])
  expect(server.tables.get('t1')).toBe('live')

  ada.commands.redo()
  await server.answer(ada, 'refused')
  expect(tableIdsIn(ada.state.doc)).toEqual(['t1', 't2'])
  for (const editor of editors) editor.destroy()
})

test('a copy whose place is gone by the time the server has made it is taken back', async () => {
  const server = serveTables('t1', 't2')
  const { editors } = openSharedMemo(1, MEMO)
  const [ada] = editors
  ada.commands.setTextSelection({ from: 2, to: 4 })
  ada.view.pasteHTML('<div data-type="gridTable" data-grid-table-id="t1" data-grid-local-id="l1"></div>')
  ada.commands.deleteRange({ from: 1, to: 4 })
  await server.answer(ada)
  expect(server.tables.get('copy1')).toBe('live')
  await server.answer(ada)
  expect(server.tables.get('copy1')).toBe('gone')
  expect(tableIdsIn(ada.state.doc)).toEqual(['t1', 't2'])
  ada.destroy()
})

test.each([
  ['where it was', undefined, ['copy1', 't2']],
  ['elsewhere', 2, ['copy1', 't2']],
  ['below the other one', -2, ['t2', 'copy1']],
])('a database is pasted %s as soon as the server has cut it', async (_name, place, expected) => {
  const server = serveTables('t1', 't2')
  const [ada] = openSharedMemo(1, MEMO).editors
  DOINGS.cut(ada, 0)
  if (place) ada.commands.setTextSelection(place > 0 ? place : ada.state.doc.content.size + place)
  ada.view.pasteHTML('<div data-type="gridTable" data-grid-table-id="t1" data-grid-local-id="l1"></div>')
  expect(ada.view.dom.querySelector('[data-grid-copy-loading]')).not.toBeNull()
  while (await server.answer(ada));
  expect(tableIdsIn(ada.state.doc)).toEqual(expected)
  expect(ada.view.dom.querySelector('[data-grid-copy-loading]')).toBeNull()
  ada.destroy()
})

test('what is typed while the server copies a database stands behind it', async () => {
  const server = serveTables('t1', 't2')
  const [ada] = openSharedMemo(1, MEMO).editors
  ada.commands.setTextSelection(4)
  ada.view.pasteHTML('<div data-type="gridTable" data-grid-table-id="t1" data-grid-local-id="l1"></div>')
  ada.commands.insertContent('typed')
  while (await server.answer(ada));
  const [one, copy, typed] = ada.state.doc.children
  expect([one.textContent, copy.attrs.tableId, typed.textContent]).toEqual(['one', 'copy1', 'typed'])
  ada.destroy()
})

test('where the server refuses to cut one of two databases, both stay', async () => {
  const server = serveTables('t1', 't2')
  const { editors } = openSharedMemo(1, MEMO)
  const [ada] = editors
  ada.commands.selectAll()
  cutSelection(ada)
  await server.answer(ada)
  expect(server.tables.get('t1')).toBe('gone')
  await server.answer(ada, 'refused')
  while (await server.answer(ada));
  expect([...server.tables.values()]).toEqual(['live', 'live'])
  expect(tableIdsIn(ada.state.doc)).toEqual(['t1', 't2'])
  ada.destroy()
})

test('undoing what was typed before asks for no table that somebody else removed, too', async () => {
  const server = serveTables('t1', 't2')
  const { editors, synchronise } = openSharedMemo(2, MEMO)
  const [ada, ben] = editors
  ada.commands.insertContentAt(2, 'X')
  DOINGS.delete(ada, 0)
  synchronise()
  const place = tableAt(ben, 0)!
  ben.view.dispatch(ben.state.tr.delete(place, place + 1).setMeta(GRID_GUARD_BYPASS_META, true))
  synchronise()
  await server.answer(ada)
  ada.commands.undo()
  expect(await server.answer(ada)).toBe(false)
  expect(ada.getText()).toContain('one')
  for (const editor of editors) editor.destroy()
})

test.each<[string, (editor: Editor) => void]>([
  ['deleted', editor => DOINGS.delete(editor, 0)],
  ['cut', editor => DOINGS.cut(editor, 0)],
  ['copied', editor => DOINGS.paste(editor, 0)],
])('a database with cells that the server lacks is not %s', async (_how, act) => {
  const server = serveTables('t1', 't2')
  const { editors } = openSharedMemo(1, MEMO)
  const [ada] = editors
  const { sendUnsentTables } = vi.mocked(await import('../../core/session/gridSessions.ts'))
  sendUnsentTables.mockResolvedValueOnce(false)
  act(ada)
  expect(await server.answer(ada)).toBe(false)
  expect(sendUnsentTables).toHaveBeenCalledWith(['t1'])
  expect(tableIdsIn(ada.state.doc)).toEqual(['t1', 't2'])
  ada.destroy()
})

test('the browser undoes what somebody wrote, but not from a field or dialog, or in a memo that has become read-only', () => {
  const [ada] = openSharedMemo(1, '<p></p>').editors
  ada.commands.insertContent('words')
  const undo = () => {
    const event = new InputEvent('beforeinput', { inputType: 'historyUndo', cancelable: true })
    ada.view.dom.dispatchEvent(event)
    return ada.getText()
  }
  ada.setEditable(false)
  expect(undo()).toBe('words')
  ada.setEditable(true)
  for (const field of [document.createElement('textarea'), document.createElement('div')]) {
    if (field.matches('div')) field.contentEditable = 'true'
    document.body.append(field)
    field.focus()
    expect(undo()).toBe('words')
    field.remove()
  }
  const dialog = document.body.appendChild(document.createElement('div'))
  dialog.ariaModal = 'true'
  expect(undo()).toBe('words')
  dialog.remove()
  expect(undo()).toBe('')
  ada.destroy()
})

test('whatever happens, no table is gone that the memo still shows', async () => {
  const step = fc.record({
    what: fc.constantFrom(...Object.keys(DOINGS), 'answer', 'answer', 'answer', 'sync', 'sync', 'colleague'),
    by: fc.nat(100),
  })
  await fc.assert(
    fc.asyncProperty(fc.array(step, { maxLength: 30, size: 'max' }), async steps => {
      const server = serveTables('t1', 't2')
      const { editors, synchronise } = openSharedMemo(2, MEMO)
      const [ada, ben] = editors
      for (const { what, by } of steps) {
        if (what === 'answer') await server.answer(ada, by % 6 ? 'done' : by % 4 ? 'refused' : 'lost')
        else if (what === 'sync') synchronise()
        else if (what === 'colleague') DOINGS.type(ben, by)
        else DOINGS[what](ada, by)
      }
      for (let quiet = 0; quiet < 2; quiet++) while (await server.answer(ada)) quiet = 0
      synchronise()
      for (const editor of editors) {
        for (const id of tableIdsIn(editor.state.doc)) expect(server.tables.get(id), id).toBe('live')
        editor.destroy()
      }
    }),
    { ...randomRuns(15), endOnFailure: true },
  )
})
