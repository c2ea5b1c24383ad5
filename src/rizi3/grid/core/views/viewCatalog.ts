import { createEmitter } from '../../../../common/createEmitter.ts'
import { defaultViewId } from '../model/defaultView.ts'
import type { GridView } from '../model/view.ts'
import { createSerialQueue } from '../serialQueue.ts'
import { createViewConfigs, type ViewConfigOptions } from './viewConfigs.ts'

export interface ViewCatalogOptions extends ViewConfigOptions {
  readMetadata?(): Promise<ViewMetadata | null | undefined>
  /** Keeps a list of views with the table. */
  updateMetadata?(metadata: ViewMetadata): Promise<unknown>
  /** Keeps a view's configuration writes back until the returned function is called. */
  holdSends?(viewId: string): () => void
  waitForViewSends?(viewId: string): Promise<unknown>
}

interface ViewMetadata {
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

/** So long the server's list of views may lag behind its answers. */
const LIST_LAG_MS = 30_000

export type ViewCatalog = ReturnType<typeof createViewCatalog>

/** Knows a table's views as far as the server does: which there are, and how each one is configured. */
export function createViewCatalog(options: ViewCatalogOptions) {
  const { persistence, tableId, isActive } = options
  const deleted = new Set<string>()
  /** What commands of this page returned; for a while it wins over a list that doesn't show it yet. */
  const confirmedViews = new Map<string, { view: GridView; until: number }>()
  const changes = createEmitter<ViewEvent>()
  const metadata = createSerialQueue()
  const { opened, refreshShown, discard, ...configs } = createViewConfigs(options, id => deleted.has(id))
  let metadataVersion = 0

  function tell(viewId: string, action: string) {
    changes.emit({ viewId, action })
  }

  /** False when the view is known to be deleted. */
  async function markDeleted(viewId: string): Promise<boolean> {
    if (deleted.has(viewId)) return false
    deleted.add(viewId)
    confirmedViews.delete(viewId)
    await discard(viewId)
    return true
  }

  /** Adopts the server's list of views. One that was read before the views changed here says nothing. */
  function reconcileMetadata(
    given: ViewMetadata,
    refreshOpened = true,
    version = metadataVersion,
  ): Promise<void> {
    return metadata.run(async () => {
      const isOutdated = () => version !== metadataVersion || !isActive()
      if (isOutdated() || !given.views.length) return
      const stored = (await persistence.meta.get(tableId))?.views ?? []
      const known = new Set([...stored.map(view => view.viewId), ...opened])
      const missingIn = (views: readonly GridView[]) =>
        [...known].filter(id => !deleted.has(id) && !views.some(view => view.viewId === id))
      // Another tab may have made a view since the list was read.
      const isUnsure = options.readMetadata && missingIn(given.views).length > 0
      const newest = isUnsure ? await readMetadata() : given
      if (isOutdated() || !newest?.views.length) return
      const list = withConfirmed(newest.views.filter(view => !deleted.has(view.viewId)))
      for (const viewId of missingIn(list)) {
        if (list.length && (await markDeleted(viewId))) tell(viewId, 'delete')
      }
      const standard = newest.defaultViewId
      await options.updateMetadata?.({ views: list, ...(standard && { defaultViewId: standard }) })
      if (JSON.stringify(stored) !== JSON.stringify(list)) tell('', 'list')
      if (refreshOpened) refreshShown()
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
    ...configs,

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
        await configs.refresh(viewId, true)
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
    waitForSends: async () => void (await options.flush?.()),
    holdSends: (viewId: string) => options.holdSends?.(viewId) ?? (() => {}),
    async waitForViewSends(viewId: string): Promise<void> {
      await (options.waitForViewSends ? options.waitForViewSends(viewId) : options.flush?.())
    },
    subscribe: changes.subscribe,
  }
}

function byPlaceIn(order: readonly string[]) {
  const placeOf = ({ viewId }: GridView) => {
    const place = order.indexOf(viewId)
    return place < 0 ? order.length : place
  }
  return (a: GridView, b: GridView) => placeOf(a) - placeOf(b)
}
