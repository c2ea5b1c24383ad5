import type { OpJournal } from '../journal/opJournal.ts'
import { defaultViewId } from '../model/defaultView.ts'
import type {
  ColumnChange,
  FullViewWrite,
  GridView,
  PartialViewWrite,
  SharedViewConfig,
  StoredViewConfig,
  ViewColumn,
  ViewQuery,
} from '../model/view.ts'
import type { GridPersistence } from '../storage/persistence.ts'
import type { GridStore } from '../store/gridStore.ts'
import { createSerialQueue } from './serialQueue.ts'
import {
  applyViewPatch,
  diffViewQuery,
  partialViewWrite,
  supportsSharedGroup,
  type ViewConfigPatch,
} from './viewWrites.ts'

export interface ViewCatalogOptions {
  persistence: GridPersistence
  tableId: string
  journal: Pick<OpJournal, 'listAll' | 'settleSuccess'>
  store: Pick<GridStore, 'snapshot'>
  actions: { saveViewConfig(write: ViewConfigPatch, opId?: string): Promise<unknown> }
  /** False once the session is over. */
  isActive(): boolean
  canSave?(viewId: string): boolean
  /** Reads a view's configuration from the server. */
  read?(viewId: string): Promise<SharedViewConfig | null | undefined>
  readMetadata?(): Promise<ViewMetadata | null | undefined>
  /** Keeps a list of views with the table. */
  updateMetadata?(metadata: ViewMetadata): Promise<unknown>
  /** Sends what is queued. */
  flush?(): Promise<unknown>
  /** Keeps a view's configuration writes back until the returned function is called. */
  holdSends?(viewId: string): () => void
  waitForViewSends?(viewId: string): Promise<unknown>
  /** Told of queued writes that were dropped with their view. */
  onDiscard?(opIds: readonly string[]): void
  onTrace?(event: string, data: Record<string, unknown>): void
}

export interface ViewMetadata {
  views: readonly GridView[]
  defaultViewId?: string
}

/** A command that the server has accepted. */
export type ViewManagement =
  | { kind: 'create'; name: string }
  | { kind: 'duplicate'; viewId: string; name: string }
  | { kind: 'rename'; viewId: string; name: string }
  | { kind: 'delete'; viewId: string }
  | { kind: 'reorder'; viewIds: readonly string[] }

/** What happened to a view, or to the list when the id is empty. */
export interface ViewEvent {
  viewId: string
  action: string
}

/** A view's configuration to show, with what the server has of it. */
export type OpenedView = Required<
  Pick<StoredViewConfig, 'tableId' | 'viewId' | 'config' | 'columns' | 'updatedAt'>
> &
  Pick<StoredViewConfig, 'shared'>

const FRESH_MS = 5000
/** So long the server's list of views may lag behind its answers. */
const LIST_LAG_MS = 30_000

export type ViewCatalog = ReturnType<typeof createViewCatalog>

/**
 * Knows a table's views as far as the server does: their list, and each one's configuration together with the writes that
 * are still on their way. Views open from this device; the server's copy follows.
 */
export function createViewCatalog(options: ViewCatalogOptions) {
  const { persistence, tableId, journal, store, isActive } = options
  const deleted = new Set<string>()
  /** What commands of this page returned; for a while it wins over a list that doesn't show it yet. */
  const confirmedViews = new Map<string, { view: GridView; until: number }>()
  const opened = new Set<string>()
  /** Those of them that somebody looks at: only they are read again when views change. */
  const shown = new Set<string>()
  const pushed = new Set<string>()
  const generations = new Map<string, number>()
  const refreshing = new Map<string, Promise<SharedViewConfig | null>>()
  const refreshedAt = new Map<string, number>()
  const listeners = new Set<(event: ViewEvent) => void>()
  const configuration = createSerialQueue()
  const metadata = createSerialQueue()
  let metadataVersion = 0

  const isGone = (viewId: string) => !isActive() || deleted.has(viewId)
  const load = (viewId: string) =>
    persistence.viewConfig.get(tableId, viewId) as Promise<StoredViewConfig | undefined>

  function tell(viewId: string, action: string) {
    for (const listener of [...listeners]) listener({ viewId, action })
  }

  function nextGeneration(viewId: string): number {
    const generation = (generations.get(viewId) ?? 0) + 1
    generations.set(viewId, generation)
    return generation
  }

  async function change(viewId: string, changes: (record: StoredViewConfig) => Partial<StoredViewConfig>) {
    // A record in the old form moves to where it can be changed.
    await load(viewId)
    await persistence.viewConfig.update(tableId, viewId, (record = { tableId, viewId, config: {} }) => ({
      ...record,
      ...changes(record),
      updatedAt: Date.now(),
    }))
  }

  function fieldType(fieldId: string): string | undefined {
    return store.snapshot().fields.find(field => field.fieldId === fieldId)?.uidt
  }

  /** Writes of a view's configuration that wait in the queue, in their order. */
  async function queuedWrites(viewId: string) {
    return (await journal.listAll()).flatMap(({ opId, request, view }) =>
      request.kind === 'view/config' && request.body.viewId === viewId
        ? { opId, view, write: request.body }
        : [],
    )
  }

  async function open(
    viewId: string,
    skipDeferred = false,
    readRemote = true,
  ): Promise<OpenedView | undefined> {
    opened.add(viewId)
    if (readRemote) shown.add(viewId)
    await configuration.idle()
    let record = await load(viewId)
    if (!skipDeferred && record?.deferredGrouping) {
      await retryDeferredGrouping(viewId)
      record = await load(viewId)
    }
    const remote = readRemote ? await refresh(viewId) : null
    if (isGone(viewId)) return undefined

    const writes = await queuedWrites(viewId)
    const stored = await load(viewId)
    let shared = stored?.shared ?? remote ?? record?.shared
    if (remote && record && !record.shared && Object.keys(record.config).length) {
      // A configuration from a time when the server couldn't be asked: it is news there. What it doesn't set stays.
      const config = { ...remote.config, ...record.config }
      if (!skipDeferred && !pushed.has(viewId)) {
        pushed.add(viewId)
        await saveQuery(viewId, remote.config, config)
      }
      shared = { ...remote, config }
    }
    if (!shared && !stored) return undefined

    const start: SharedViewConfig = shared ?? { config: stored!.config, columns: stored!.columns ?? [] }
    const { config, columns } = writes
      .map(({ write }) => partialViewWrite(write))
      .reduce<SharedViewConfig>(applyViewPatch, structuredClone(start))
    return {
      tableId,
      viewId,
      config: keepsOwnGroups(record) ? { ...config, groups: record.config.groups } : config,
      columns,
      ...(shared && { shared }),
      updatedAt: Date.now(),
    }
  }

  /** Whether the grouping is one that only this device has. */
  function keepsOwnGroups(record: StoredViewConfig | undefined): record is StoredViewConfig {
    if (record?.deferredGrouping || record?.failedSettings?.includes('grouping')) return true
    const group = record?.config.groups?.[0]
    const uidt = group && fieldType(group.fieldId)
    return uidt !== undefined && !supportsSharedGroup(uidt)
  }

  /** Opens a view from this device where it can; the server is asked in the background. */
  async function prepare(viewId: string, skipDeferred = false): Promise<OpenedView | undefined> {
    shown.add(viewId)
    const start = Date.now()
    const trace = (data: object) =>
      options.onTrace?.('view:prepare', { tableId, viewId, ...data, durationMs: Date.now() - start })
    const cached = await open(viewId, skipDeferred, false)
    if (!cached?.shared) {
      const view = await open(viewId, skipDeferred, true)
      trace({ source: 'remote', available: view !== undefined })
      return view
    }
    trace({ source: 'cache' })
    if (Date.now() - (refreshedAt.get(viewId) ?? 0) >= FRESH_MS) void refresh(viewId).catch(() => {})
    return cached
  }

  /** Reads the server's copy again. An answer that something newer has overtaken is dropped. */
  function refresh(viewId: string, force = false): Promise<SharedViewConfig | null> {
    if (!options.read || isGone(viewId)) return Promise.resolve(null)
    const running = refreshing.get(viewId)
    if (running && !force) return running
    const generation = nextGeneration(viewId)
    const reading = (async () => {
      const shared = await options.read!(viewId).catch(() => null)
      const isOvertaken = () => isGone(viewId) || generations.get(viewId) !== generation
      if (!shared || isOvertaken()) return null
      await persistence.viewConfig.updateShared(
        tableId,
        viewId,
        before => (isOvertaken() && before) || shared,
      )
      refreshedAt.set(viewId, Date.now())
      return shared
    })()
    refreshing.set(viewId, reading)
    const settled = () => {
      if (refreshing.get(viewId) === reading) refreshing.delete(viewId)
    }
    reading.then(settled, settled)
    return reading
  }

  /** Saves what changed between two queries of a view. */
  function saveQuery(viewId: string, previous: ViewQuery, next: ViewQuery): Promise<void> {
    if (options.canSave?.(viewId) === false) return Promise.reject(new Error('view-management-busy'))
    return configuration.run(async () => {
      if (isGone(viewId)) return
      const { patches, deferredGrouping } = diffViewQuery(viewId, previous, next, store.snapshot().fields)
      for (const patch of patches) await options.actions.saveViewConfig(patch)
      await change(viewId, () => ({ config: next, deferredGrouping }))
    })
  }

  /** The grouping's field may have got a type whose groups the server can form. */
  function retryDeferredGrouping(viewId: string): Promise<void> {
    return configuration.run(async () => {
      if (isGone(viewId) || options.canSave?.(viewId) === false) return
      const record = await load(viewId)
      const { groups } = record?.config ?? {}
      if (!record?.deferredGrouping || !groups?.length) return
      const { patches, deferredGrouping } = diffViewQuery(viewId, {}, { groups }, store.snapshot().fields)
      if (deferredGrouping || !patches.length) return
      await options.actions.saveViewConfig(patches[0])
      await change(viewId, () => ({ deferredGrouping: false }))
    })
  }

  /** Drops a view with everything that this device keeps of it. False when that has happened before. */
  async function markDeleted(viewId: string): Promise<boolean> {
    if (deleted.has(viewId)) return false
    deleted.add(viewId)
    confirmedViews.delete(viewId)
    refreshedAt.delete(viewId)
    nextGeneration(viewId)
    const opIds = (await queuedWrites(viewId)).filter(({ view }) => !view).map(({ opId }) => opId)
    if (opIds.length) {
      await journal.settleSuccess(opIds)
      options.onDiscard?.(opIds)
    }
    await persistence.viewConfig.remove(tableId, viewId)
    return true
  }

  /** Adopts the server's list of views. One that was read before the views changed here says nothing. */
  function reconcileMetadata(
    { views, defaultViewId: standard }: ViewMetadata,
    refreshOpened = true,
    version = metadataVersion,
  ): Promise<void> {
    return metadata.run(async () => {
      if (version !== metadataVersion || !isActive() || !views.length) return
      const list = withConfirmed(views.filter(view => !deleted.has(view.viewId)))
      const stored = (await persistence.meta.get(tableId))?.views ?? []
      const listed = new Set(list.map(view => view.viewId))
      const known = new Set([...stored.map(view => view.viewId), ...opened])
      for (const viewId of known) {
        if (list.length && !listed.has(viewId) && (await markDeleted(viewId))) tell(viewId, 'delete')
      }
      await options.updateMetadata?.({ views: list, ...(standard && { defaultViewId: standard }) })
      if (JSON.stringify(stored) !== JSON.stringify(list)) tell('', 'list')
      if (refreshOpened) for (const viewId of shown) void refresh(viewId).catch(() => {})
    })
  }

  /** The list with what commands of this page made of it. What the server shows by now is forgotten. */
  function withConfirmed(views: readonly GridView[]): GridView[] {
    const list = [...views]
    const before = confirmedViews.size
    for (const [viewId, { view, until }] of confirmedViews) {
      const place = list.findIndex(each => each.viewId === viewId)
      if (list[place]?.name === view.name || Date.now() >= until) confirmedViews.delete(viewId)
      else if (place < 0) list.push(view)
      else list[place] = view
    }
    if (confirmedViews.size < before) metadataVersion++
    return list
  }

  async function readMetadata(): Promise<ViewMetadata | null> {
    return (await options.readMetadata?.().catch(() => null)) ?? null
  }

  return {
    open,
    prepare,
    refresh,
    saveQuery,

    /** Saves widths or visibility. */
    saveColumns(
      viewId: string,
      changes: readonly ColumnChange[],
      columns: readonly ViewColumn[],
      config: ViewQuery,
    ): Promise<void> {
      if (options.canSave?.(viewId) === false) return Promise.reject(new Error('view-management-busy'))
      return configuration.run(async () => {
        if (isGone(viewId)) return
        await options.actions.saveViewConfig({ viewId, updateMask: ['columns'], columns: changes })
        await change(viewId, () => ({ config, columns }))
      })
    },

    /** Saves a write under the host's own opId, once however often the host repeats it. */
    saveExternal(write: PartialViewWrite, opId: string, stillValid = () => true): Promise<void> {
      return configuration.run(async () => {
        const { viewId } = write
        if (!stillValid() || isGone(viewId)) throw new Error('view-unavailable')
        const entries = await journal.listAll()
        if (entries.some(entry => entry.opId === opId || entry.receiptIds?.includes(opId))) return
        await persistence.commandLog.update(
          tableId,
          `receipt:${opId}`,
          receipt => receipt ?? { status: 'pending' },
        )
        await options.actions.saveViewConfig(write, opId)
        await change(viewId, record => {
          const { config, columns } = applyViewPatch(localConfig(record), write)
          const isGrouped = write.updateMask.includes('grouping')
          return { config, columns, ...(isGrouped && { deferredGrouping: false }) }
        })
      })
    },

    /** The server has accepted a write. */
    async acknowledge(write: PartialViewWrite | FullViewWrite): Promise<void> {
      const { viewId } = write
      const patch = partialViewWrite(write)
      if (deleted.has(viewId)) return
      // A copy that is being read may be older than the write.
      nextGeneration(viewId)
      const { updateMask } = patch
      const isSettled = (key: string) =>
        (updateMask as readonly string[]).includes(key) ||
        (updateMask.includes('columns') && key.startsWith('["columns",'))
      let hasShared = false
      await change(viewId, ({ shared, failedSettings = [] }) => {
        hasShared = shared !== undefined
        return {
          ...(shared && { shared: applyViewPatch(shared, patch) }),
          failedSettings: failedSettings.filter(key => !isSettled(key)),
        }
      })
      // This write alone would pass for everything that the server has.
      if (!hasShared) void refresh(viewId, true).catch(() => {})
    },

    /** The server has refused a write for good: its settings stay on this device. */
    async reject(write: PartialViewWrite | FullViewWrite): Promise<void> {
      if (deleted.has(write.viewId)) return
      const { updateMask } = partialViewWrite(write)
      await change(write.viewId, ({ failedSettings = [] }) => ({
        failedSettings: [...new Set([...failedSettings, ...updateMask])],
      }))
    },

    /** Sends what waits, and tells whether the server then has everything of the view. */
    async barrier(viewId: string): Promise<boolean> {
      if (deleted.has(viewId)) return false
      await configuration.idle()
      const record = await load(viewId)
      if (record?.deferredGrouping || record?.failedSettings?.length) return false
      await options.flush?.()
      if ((await load(viewId))?.failedSettings?.length) return false
      return !(await queuedWrites(viewId)).length
    },

    /** The server has accepted a management command; a new or renamed view comes with it. */
    confirmed(command: ViewManagement, view: GridView | null): Promise<void> {
      metadataVersion++
      return metadata.run(async () => {
        const meta = isActive() && (await persistence.meta.get(tableId))
        if (!meta) return
        if (command.kind === 'delete') await markDeleted(command.viewId)
        else if (view && !deleted.has(view.viewId)) {
          confirmedViews.set(view.viewId, { view, until: Date.now() + LIST_LAG_MS })
        }

        const list = meta.views
          .filter(each => !deleted.has(each.viewId))
          .map(each => confirmedViews.get(each.viewId)?.view ?? each)
        if (view && !deleted.has(view.viewId) && !list.some(each => each.viewId === view.viewId))
          list.push(view)
        if (command.kind === 'reorder') list.sort(byPlaceIn(command.viewIds))
        const standard = defaultViewId(list, meta.defaultViewId)
        await options.updateMetadata?.({ views: list, ...(standard && { defaultViewId: standard }) })
        const affected = 'viewId' in command ? command.viewId : (view?.viewId ?? '')
        tell(command.kind === 'reorder' ? '' : affected, command.kind === 'delete' ? 'delete' : 'list')
      })
    },

    /** Somebody has changed a view. */
    async changed(viewId: string, action: string, refreshOpened = true): Promise<void> {
      if (!isActive()) return
      if (action === 'config') {
        await refresh(viewId, true)
        return
      }
      if (action === 'delete' || action === 'reorder') metadataVersion++
      const version = metadataVersion
      // It tells of something newer than what this page was answered.
      confirmedViews.delete(viewId)
      if (action === 'delete') await markDeleted(viewId)
      const read = await readMetadata()
      if (!isActive()) return
      if (read) await reconcileMetadata(read, action !== 'reorder' && refreshOpened, version)
      tell(viewId, action)
    },

    reconcileMetadata,

    /** Reads the server's list of views; false when that fails. */
    async refreshMetadata(): Promise<boolean> {
      const version = metadataVersion
      const read = await readMetadata()
      if (read) await reconcileMetadata(read, false, version)
      else if (options.readMetadata && isActive()) tell('', 'refreshFailed')
      return read !== null
    },

    metadataVersion: () => metadataVersion,
    isDeleted: (viewId: string) => deleted.has(viewId),
    /** Resolves once everything that was asked to be saved is in the queue. */
    ready: () => configuration.idle(),
    waitForSends: async () => void (await options.flush?.()),
    holdSends: (viewId: string) => options.holdSends?.(viewId) ?? (() => {}),
    async waitForViewSends(viewId: string): Promise<void> {
      await (options.waitForViewSends ? options.waitForViewSends(viewId) : options.flush?.())
    },
    subscribe(listener: (event: ViewEvent) => void): () => void {
      listeners.add(listener)
      return () => listeners.delete(listener)
    },
  }
}

function localConfig({ config, columns, shared }: StoredViewConfig): SharedViewConfig {
  const isEmpty = !Object.keys(config).length && !columns
  return isEmpty && shared ? shared : { config, columns: columns ?? shared?.columns ?? [] }
}

function byPlaceIn(order: readonly string[]) {
  const placeOf = ({ viewId }: GridView) => {
    const place = order.indexOf(viewId)
    return place < 0 ? order.length : place
  }
  return (a: GridView, b: GridView) => placeOf(a) - placeOf(b)
}
