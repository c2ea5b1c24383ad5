/*
 * Wraps a table store so that one view gets its own id, columns and rows, while the rest passes
 * through. A snapshot is built on demand from the wrapped one, with the columns of `layoutOf` and
 * the rows of `shownRows` laid over it. The setters and the wrapped store's notices drop the
 * finished snapshot and call the listeners, and the next `snapshot()` builds another.
 */
import { isEqualJson } from '../../../../common/isEqualJson.ts'
import type { GridField } from '../model/field.ts'
import type { ViewColumn, ViewQuery } from '../model/view.ts'
import { orderFieldsByColumns } from '../query/columns.ts'
import type { GridSnapshot, GridStore } from './gridStore.ts'
import { createShownRows, type TextOf } from './shownRows.ts'

export type ViewStore = ReturnType<typeof createViewStore>

/** A table store as one view shows it: with the view's own query and columns. Dispose it when the view goes. */
export function createViewStore(store: GridStore, options: { viewId?: string; textOf?: TextOf } = {}) {
  const listeners = new Set<() => void>()
  const shownRows = createShownRows(options.textOf)
  let { viewId } = options
  let query: ViewQuery | null = null
  let columns: readonly ViewColumn[] | undefined
  let source: GridSnapshot | null = null
  let current: GridSnapshot | null = null
  /** The fields in column order, kept while nothing about them changes, so that nobody builds columns anew. */
  let layout: { of: readonly GridField[]; by: typeof columns; all: GridField[]; shown: GridField[] } | null =
    null
  let unsubscribe: (() => void) | null = null

  function changed() {
    current = null
    // A copy, because listeners may subscribe or unsubscribe while they are called.
    for (const listener of [...listeners]) listener()
  }

  function layoutOf(fields: readonly GridField[]) {
    if (layout?.of === fields && layout.by === columns) return layout
    const all = columns ? orderFieldsByColumns(fields, columns) : [...fields]
    // Only an explicit `false` hides: a field without a column entry, or without `show`, stays
    // visible.
    const hidden = new Set(columns?.filter(column => column.show === false).map(column => column.fieldId))
    layout = { of: fields, by: columns, all, shown: all.filter(field => !hidden.has(field.fieldId)) }
    return layout
  }

  function detach() {
    unsubscribe?.()
    unsubscribe = null
  }

  return {
    ...store,
    snapshot(): GridSnapshot {
      const wrapped = store.snapshot()
      // `source` is compared as well, since without listeners nothing is subscribed to the wrapped
      // store and `changed` doesn't hear of its edits.
      if (current && source === wrapped) return current
      source = wrapped
      const { all, shown } = layoutOf(wrapped.fields)
      // Rows are worked out with all wrapped fields, so that a filter on a hidden column still
      // knows its type.
      const own = {
        ...(viewId !== undefined && { viewId }),
        fields: shown,
        allFields: all,
        records: shownRows(wrapped.allRecords, wrapped.fields, query),
      }
      // Copied as it is, the set of pending cells is still made only when somebody asks.
      current = Object.defineProperties({} as GridSnapshot, {
        ...Object.getOwnPropertyDescriptors(wrapped),
        ...Object.getOwnPropertyDescriptors(own),
      })
      return current
    },
    subscribe(listener: () => void): () => void {
      unsubscribe ??= store.subscribe(changed)
      listeners.add(listener)
      return () => {
        listeners.delete(listener)
        if (!listeners.size) detach()
      }
    },
    getViewConfig: (): ViewQuery | null => query,
    setViewConfig(next: ViewQuery | null): void {
      if (isEqualJson(query, next)) return
      // The copy is out of the caller's reach. Its identity changes only with its content, which
      // lets `shownRows` move single rows between edits.
      query = structuredClone(next)
      changed()
    },
    setViewId(next: string | undefined): void {
      if (viewId === next) return
      viewId = next
      changed()
    },
    getColumns: (): readonly ViewColumn[] | undefined => columns,
    setColumns(next: readonly ViewColumn[] | undefined): void {
      if (isEqualJson(columns, next)) return
      columns = structuredClone(next)
      changed()
    },
    dispose(): void {
      detach()
      listeners.clear()
    },
  }
}
