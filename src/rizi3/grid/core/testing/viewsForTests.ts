/*
 * Sets up one grid server within the process and pages that reach it through a request function
 * whose failures a test can switch on. Pages of one world act as the same person and use the same
 * cache key, but each has its own journal, store, view catalog and drafts. A flush that the drafts
 * request does nothing here, so a test calls `admit` and then `run` to have operations carried
 * out. Time is read from `world.time`, which the test sets.
 */
import 'fake-indexeddb/auto'
import { createDispatchLedger, isReceiptComplete } from '../flush/dispatchLedger.ts'
import {
  createGridFlushApi,
  createGridSyncApi,
  createViewManagementApi,
  outboundRequest,
  type RequestFunction,
} from '../flush/gridApi.ts'
import { createOpJournal } from '../journal/opJournal.ts'
import type { RequestOf } from '../model/request.ts'
import type { ViewIntent, ViewTarget } from '../model/viewIntent.ts'
import { createGridServer } from '../server/gridServer.ts'
import type { GridEvent } from '../server/serverState.ts'
import { createIdbPersistence } from '../storage/persistence.ts'
import { createGridStore } from '../store/gridStore.ts'
import type { ViewDraftsOptions } from '../views/draftContext.ts'
import { createViewCatalog } from '../views/viewCatalog.ts'
import { createViewDrafts, type ViewDrafts } from '../views/viewDrafts.ts'

export const tableId = 'table-1'
/**
 * Pages and `ask` both use this actor, so the server sees the same person with the right to edit
 * whichever of them sends.
 */
const actor = { userId: 'ada', rightTo: () => 'edit' as const }
/**
 * Gives each world a cache key of its own, `views-1`, then `views-2`, to keep the stored data of
 * one test apart from that of the next.
 */
let worlds = 0

/** One table on a server, and a person's device with any number of pages that show it. */
export function createViewWorld() {
  const number = ++worlds
  const pages: ViewDrafts[] = []
  const events: GridEvent[] = []
  const world = {
    server: createGridServer({ onEvent: event => events.push(event) }),
    /** What the server has told since the beginning. Nobody hears it by themselves. */
    events,
    time: 1_000_000,
    openPage,
    /** Does what somebody elsewhere does. */
    ask: (operation: string, body: object) =>
      world.server.request({ url: `/note/auth/grid/${operation}`, body: { ...body } }, actor),
    // Looked up anew at each call; the server must hold the table by then.
    views: () => world.server.state.tables.get(tableId)!.views,
    close() {
      for (const drafts of pages) drafts.dispose()
    },
  }

  /** A page with the table open. Its link to the server can be made bad. */
  async function openPage(options: Partial<ViewDraftsOptions> = {}) {
    // `refuse` is the code to answer with, and 0 lets requests through. Tests change these fields
    // while the page is open, and the next request obeys them.
    const link = { online: true, refuse: 0, loseAnswers: false, sent: 0 }
    const request: RequestFunction = async ({ url, data }) => {
      if (!link.online) throw new Error('offline')
      // Counts requests whose address has `view/` not followed by `get`, so `view/config` counts
      // and reads of that kind don't. Refused and lost ones are included, but not those stopped by
      // being offline.
      if (/view\/(?!get)/.test(url)) link.sent++
      if (link.refuse && /view\/(?!get)/.test(url)) return { code: link.refuse, msg: 'no', data: null }
      const answer = world.server.request({ url, body: data as Record<string, unknown> }, actor)
      // Thrown only after the server has handled the request: its change stands although the page
      // sees a failure.
      if (link.loseAnswers) throw new Error('lost')
      return answer
    }
    const persistence = createIdbPersistence({ cacheKey: `views-${number}` })
    const journal = createOpJournal({ persistence, tableId, clientId: 'c' })
    const store = createGridStore(tableId)
    const sync = createGridSyncApi(undefined, request)
    const schema = (await sync.schema(tableId))!
    // The extra column exists on the page alone; the server's schema doesn't have it.
    const fields = [
      ...schema.fields,
      { ...schema.fields[0], fieldId: 'by', uidt: 'CREATED_BY', isPrimary: false },
    ]
    store.setBase({ kind: 'setFields', fields })
    // A later page of the same world finds what an earlier one stored and keeps it, rather than
    // starting over with a null watermark.
    const known = await persistence.meta.get(tableId)
    const fresh = { tableId, watermark: null, offlineCapable: true, updatedAt: 0 }
    await persistence.meta.put(known ?? { ...fresh, ...schema, fields })
    const views = createViewCatalog({
      persistence,
      tableId,
      journal,
      store,
      isActive: () => true,
      read: sync.viewConfig,
      readMetadata: () => sync.schema(tableId),
      updateMetadata: async metadata =>
        persistence.meta.put({ ...(await persistence.meta.get(tableId))!, ...metadata }),
      actions: { saveViewConfig: async () => {} },
    })
    const errors: unknown[] = []
    let ids = 0
    const drafts = createViewDrafts({
      session: { tableId, persistence, journal, views, store },
      isActive: () => true,
      newId: () => `id-${pages.length}-${++ids}`,
      clientId: 'c',
      isOnline: () => link.online,
      sendConfig: createGridFlushApi(() => tableId, request).send,
      sendManagement: createViewManagementApi(request).send,
      dispatchLedger: createDispatchLedger(persistence, tableId, { accepts: isReceiptComplete }),
      outboundRequest: config => outboundRequest(config, tableId) as RequestOf<'view/config'>,
      wireTableId: () => tableId,
      // Asks through the page's link each time, so it fails while that is offline.
      readServerViews: async () => (await sync.schema(tableId))?.views,
      requestFlush: () => {},
      flushQueue: async () => {},
      onError: error => errors.push(error),
      // Read at each call, so raising `world.time` moves the clock of all pages at once. The
      // options follow, and can replace this or anything above.
      now: () => world.time,
      ...options,
    })
    pages.push(drafts)
    drafts.attach(() => true)
    let operations = 0
    const admit = async (intent: ViewIntent) =>
      (await drafts.admit(`op-${pages.length}-${++operations}`, intent)).operation
    /** Runs operations until none can run. */
    async function run() {
      while (await drafts.runNext());
    }
    // One text per view, its name and then its state, so that a test can compare names, states and
    // order together.
    const shown = async () => (await drafts.list()).map(({ name, syncState }) => `${name} ${syncState}`)
    const main: ViewTarget = { viewId: schema.views[0].viewId }
    return {
      drafts,
      views,
      store,
      persistence,
      journal,
      link,
      errors,
      admit,
      run,
      shown,
      main,
      field: schema.fields[0].fieldId,
    }
  }

  return world
}
