import type { OpJournal } from '../journal/opJournal.ts'
import type {
  ColumnChange,
  FullViewWrite,
  PartialViewWrite,
  SharedViewConfig,
  StoredViewConfig,
  ViewColumn,
  ViewQuery,
} from '../model/view.ts'
import { placeColumns } from '../query/columns.ts'
import {
  applyViewPatch,
  diffViewQuery,
  partialViewWrite,
  supportsSharedGroup,
  type ViewConfigPatch,
} from '../query/viewWrites.ts'
import { createSerialQueue } from '../serialQueue.ts'
import type { GridPersistence } from '../storage/persistence.ts'
import type { GridStore } from '../store/gridStore.ts'

export interface ViewConfigOptions {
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
  /** Sends what is queued. */
  flush?(): Promise<unknown>
  /** Told of queued writes that were dropped with their view. */
  onDiscard?(opIds: readonly string[]): void
  onTrace?(event: string, data: Record<string, unknown>): void
}

/** A view's configuration to show, with what the server has of it. */
type OpenedView = Required<
  Pick<StoredViewConfig, 'tableId' | 'viewId' | 'config' | 'columns' | 'updatedAt'>
> &
  Pick<StoredViewConfig, 'shared'>

const FRESH_MS = 5000

/**
 * Knows how each view is configured: as the server has it, together with the writes that are still on their way. Views open
 * from this device; the server's copy follows.
 */
export function createViewConfigs(options: ViewConfigOptions, isDeleted: (viewId: string) => boolean) {
  const { persistence, tableId, journal, store } = options
  const opened = new Set<string>()
  /** Those of them that somebody looks at: only they are read again when views change. */
  const shown = new Set<string>()
  const pushed = new Set<string>()
  const generations = new Map<string, number>()
  const refreshing = new Map<string, Promise<SharedViewConfig | null>>()
  const refreshedAt = new Map<string, number>()
  const configuration = createSerialQueue()

  const isGone = (viewId: string) => !options.isActive() || isDeleted(viewId)
  const load = (viewId: string) =>
    persistence.viewConfig.get(tableId, viewId) as Promise<StoredViewConfig | undefined>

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
      columns: placeColumns(columns, store.snapshot().fields),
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

  /** Drops everything that this device keeps of a view that is gone. */
  async function discard(viewId: string): Promise<void> {
    refreshedAt.delete(viewId)
    nextGeneration(viewId)
    const opIds = (await queuedWrites(viewId)).filter(({ view }) => !view).map(({ opId }) => opId)
    if (opIds.length) {
      await journal.settleSuccess(opIds)
      options.onDiscard?.(opIds)
    }
    await persistence.viewConfig.remove(tableId, viewId)
  }

  return {
    /** Every view that was opened here. */
    opened: opened as ReadonlySet<string>,
    open,
    prepare,
    refresh,
    refreshShown() {
      for (const viewId of shown) void refresh(viewId).catch(() => {})
    },
    saveQuery,
    discard,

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
      if (isDeleted(viewId)) return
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
      if (isDeleted(write.viewId)) return
      const { updateMask } = partialViewWrite(write)
      await change(write.viewId, ({ failedSettings = [] }) => ({
        failedSettings: [...new Set([...failedSettings, ...updateMask])],
      }))
    },

    /** Sends what waits, and tells whether the server then has everything of the view. */
    async barrier(viewId: string): Promise<boolean> {
      if (isDeleted(viewId)) return false
      await configuration.idle()
      const record = await load(viewId)
      if (record?.deferredGrouping || record?.failedSettings?.length) return false
      await options.flush?.()
      if ((await load(viewId))?.failedSettings?.length) return false
      return !(await queuedWrites(viewId)).length
    },

    /** Resolves once everything that was asked to be saved is in the queue. */
    ready: () => configuration.idle(),
  }
}

function localConfig({ config, columns, shared }: StoredViewConfig): SharedViewConfig {
  const isEmpty = !Object.keys(config).length && !columns
  return isEmpty && shared ? shared : { config, columns: columns ?? shared?.columns ?? [] }
}
