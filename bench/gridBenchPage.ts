import { openDB } from 'idb'
import { generateObjectId } from '../src/rizi3/grid/core/model/ids.ts'
import type { RealtimeHandlers } from '../src/rizi3/grid/core/realtime/socketRealtime.ts'
import { configureGrid } from '../src/rizi3/grid/core/runtime.ts'
import { createGridServer } from '../src/rizi3/grid/core/server/gridServer.ts'
import { acquireGridSession, gridSessions } from '../src/rizi3/grid/core/session/gridSessions.ts'
import { openGridTable } from '../src/rizi3/grid/core/session/openGridTable.ts'

/** Times of our work, and of the browser's storage when it only reads or writes the same data. */
interface Times {
  whole: number[]
  bare: number[]
}

const FIELDS = 12
const EARLIER_WRITES = 3000
const PASTED_ROWS = 500
const PASTED_COLUMNS = 10
const STRICT = { durability: 'strict' } as const

/** A table of so many rows, open in this page together with a server that answers at once. */
export async function openBenchTable(rows: number) {
  const tableId = `table-${rows}`
  const sockets = new Set<RealtimeHandlers>()
  let isOnline = true
  let onSaved = () => {}
  Object.defineProperty(navigator, 'onLine', { configurable: true, get: () => isOnline })

  const server = createGridServer({
    onEvent: event => {
      if (event.tableId === tableId) for (const socket of sockets) socket.onOp(event)
    },
  })
  const ask = (url: string, body: object) =>
    server.request({ url, body: body as Record<string, unknown> }, { userId: 'ada', rightTo: () => 'edit' })
  ask('/note/auth/grid/table/get', { tableId })
  for (let field = 1; field < FIELDS; field++)
    ask('/note/auth/grid/field/create', { tableId, name: `Field ${field}`, uidt: 'SINGLE_LINE_TEXT' })
  const fieldIds = server.state.tables.get(tableId)!.fields.map(field => field.fieldId)
  const textsOf = (row: number, columns: number) =>
    Object.fromEntries(fieldIds.slice(0, columns).map((id, place) => [id, `text ${row} ${place}`]))
  for (let row = 0; row < rows; row++)
    ask('/note/auth/grid/row/create', { tableId, data: textsOf(row, FIELDS) })

  const elsewhere = 'a table that nobody has open'
  ask('/note/auth/grid/table/get', { tableId: elsewhere })
  ask('/note/auth/grid/row/create', { tableId: elsewhere, data: {} })
  const [otherRow] = server.state.tables.get(elsewhere)!.rows.keys()
  const [otherField] = server.state.tables.get(elsewhere)!.fields

  configureGrid({
    cacheKey: `bench-${rows}`,
    request: async ({ url, data }) => ask(url, structuredClone(data) as object),
    onQueueChange: ({ pending }) => pending || onSaved(),
    createRealtime(_target, handlers) {
      sockets.add(handlers)
      return { close: () => sockets.delete(handlers) }
    },
  })
  const acquire = () => acquireGridSession({ tableId, clientId: 'bench' })
  let table = acquire()
  await openGridTable(table)
  const saved = () =>
    new Promise<void>(resolve => {
      onSaved = resolve
    })

  const openBare = () =>
    openDB(`bare-${rows}`, 1, {
      upgrade(database) {
        database.createObjectStore('rows', { keyPath: ['tableId', 'rowId'] })
        database.createObjectStore('ops', { keyPath: 'opId' })
      },
    })
  const bare = await openBare()
  const stored = await table.session.persistence.rows.listByTable(tableId)
  const copy = bare.transaction('rows', 'readwrite')
  for (const row of stored) void copy.store.put({ tableId, ...row })
  await copy.done

  async function compare(rounds: number, whole: () => Promise<unknown>, simple: () => Promise<unknown>) {
    const times: Times = { whole: [], bare: [] }
    for (let round = 0; round < rounds; round++) {
      times.whole.push(await timeOf(whole))
      await forgetWrites()
      times.bare.push(await timeOf(simple))
    }
    return times
  }

  async function writeBare(records: readonly object[]) {
    const transaction = bare.transaction('ops', 'readwrite', STRICT)
    for (const record of records) void transaction.store.put({ opId: generateObjectId(), ...record })
    await transaction.done
  }

  async function forgetWrites() {
    const { journal } = table.session
    await journal.settleSuccess((await journal.listAll()).map(entry => entry.opId))
  }

  function newWrite() {
    const [{ rowId }] = table.session.store.snapshot().allRecords
    const opId = generateObjectId()
    const values = { [fieldIds[0]]: opId }
    const body = { tableId, opId, clientId: 'bench', changes: [{ rowId, values }] }
    return {
      opId,
      step: 'row/updateCells',
      patch: { kind: 'setCells' as const, rowId, values },
      request: { kind: 'row/update-cells' as const, body },
    }
  }

  // Edits have to stay fast after many others.
  isOnline = false
  const { journal } = table.session
  await Promise.all(Array.from({ length: EARLIER_WRITES }, () => journal.append(newWrite())))
  await forgetWrites()
  isOnline = true

  return {
    /** Somebody changes a cell. Resolves once the server has it. */
    async edit(round: number): Promise<void> {
      const { store, actions } = table.session
      const { allRecords } = store.snapshot()
      const { rowId } = allRecords[(round * 337) % allRecords.length]
      await actions.updateCell({ rowId, fieldId: fieldIds[0], value: `edit ${round}` })
      await saved()
      store.snapshot()
    },

    /** The server's part of an edit, which is no work of a real page. */
    async serve(round: number): Promise<void> {
      const changes = [{ rowId: otherRow, values: { [otherField.fieldId]: `edit ${round}` } }]
      const body = { tableId: elsewhere, changes, opId: `op ${round}`, clientId: 'bench' }
      ask('/note/auth/grid/row/update-cells', structuredClone(body))
      await new Promise(resolve => setTimeout(resolve, 5))
    },

    /** What an edit needs of the browser's storage: a write into the queue, the changed row, and the queue without it. */
    async store(round: number): Promise<void> {
      const write = newWrite()
      await writeBare([write])
      const transaction = bare.transaction(['rows', 'ops'], 'readwrite')
      void transaction.objectStore('rows').put({ tableId, ...stored[(round * 337) % stored.length] })
      void transaction.objectStore('ops').delete(write.opId)
      await transaction.done
    },

    /** One write into the queue. */
    async append(): Promise<Times> {
      isOnline = false
      const { journal } = table.session
      return compare(
        50,
        () => journal.append(newWrite()),
        () => writeBare([newWrite()]),
      )
    },

    /** Many cells at once, until they have lasted. */
    async paste(): Promise<Times> {
      isOnline = false
      const pasted = Array.from({ length: PASTED_ROWS }, (_, row) => textsOf(row, PASTED_COLUMNS))
      const { actions, store } = table.session
      const { allRecords } = store.snapshot()
      const paste = () =>
        actions.batch('paste', together =>
          Promise.all(pasted.map((texts, row) => together.updateCells(allRecords[row].rowId, texts))),
        )
      return compare(21, paste, () => writeBare(pasted))
    },

    /** From nothing to all rows, without the server. */
    async opening(): Promise<Times> {
      isOnline = false
      return compare(
        7,
        async () => {
          gridSessions.clear()
          table = acquire()
          await table.session.openFromCache()
          table.session.store.snapshot()
        },
        async () => {
          const database = await openBare()
          await database.getAll('rows', IDBKeyRange.bound([tableId], [tableId, []]))
          database.close()
        },
      )
    },
  }
}

async function timeOf(work: () => Promise<unknown>): Promise<number> {
  const start = performance.now()
  await work()
  return performance.now() - start
}
