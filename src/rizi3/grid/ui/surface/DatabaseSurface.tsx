import { type RefObject, useCallback, useEffect, useMemo, useRef, useSyncExternalStore } from 'react'
import { useTranslate } from '../../../shell/i18n.ts'
import { Button } from '../../../ui/controls/Button.tsx'
import { createTableHandle, DEFAULT_ROW_COUNT, getRuntime, type ViewQuery } from '../../core/index.ts'
import type { CellController } from '../canvas/cellController.ts'
import { GridSkeleton } from '../canvas/GridSkeleton.tsx'
import { GridTableCanvas } from '../canvas/GridTableCanvas.tsx'
import { exportCsv } from '../content/exportCsv.ts'
import { offerTableContent } from '../content/mountedTables.ts'
import { GroupedTable } from '../groups/GroupedTable.tsx'
import { groupingField } from '../groups/rowGroups.ts'
import { Nearby } from '../Nearby.tsx'
import { heightOfTable } from '../tokens.ts'
import { GridToolbar } from './GridToolbar.tsx'
import { historyKeys } from './historyKeys.ts'
import { useSurfaceLayout } from './surfaceLayout.ts'
import { type OpenTable, type OpenTableOptions, useOpenTable } from './useOpenTable.ts'

/** What a host may do with the view that is shown. */
export interface ConfigApi {
  current(): ViewQuery
  apply(query: ViewQuery): void
}

export interface TableStats {
  name: string
  rowCount: number
  fieldCount: number
}

interface DatabaseSurfaceProps extends OpenTableOptions {
  /** With "responsive", the toolbar leaves out what there is no room for. */
  viewBarMode?: 'responsive' | 'desktop'
  /** Nothing can be done but to look. */
  staticView?: boolean
  /** More rows than this scroll inside the table; without it, more than can be seen at once. */
  maxRows?: number
  /** Undo and redo belong to the table only while it has the focus, not on the whole page. */
  hotkeyScope?: 'surface'
  onConfigApi?(api: ConfigApi): void
  onStatsChange?(stats: TableStats): void
  /** The person has changed the table on this page. */
  onEdit?(): void
  /** Gets what saves the table as a file; null when it goes. */
  onExposeExport?(run: (() => void) | null): void
}

/** With the gap below it, in pixels. */
const TOOLBAR_HEIGHT = 40

/** Rows that a table shows before it scrolls. */
export const PAGE_MAX_ROWS = 20

/** A database table with everything around it. Another table or fixed view starts from scratch. */
export function DatabaseSurface(props: DatabaseSurfaceProps) {
  return <Surface key={`${props.tableId}:${props.viewId ?? 'default'}`} {...props} />
}

function Surface(props: DatabaseSurfaceProps) {
  const open = useOpenTable(props)
  const surface = useRef<HTMLDivElement>(null)
  const layout = useSurfaceLayout(surface, props.viewBarMode === 'responsive')
  return (
    <div
      ref={surface}
      className="grid-surface"
      data-grid-surface=""
      data-grid-export-surface=""
      data-layout={layout}
    >
      {open ? (
        <OpenSurface {...props} {...open} surface={surface} />
      ) : (
        <GridSkeleton rows={DEFAULT_ROW_COUNT} />
      )}
    </div>
  )
}

interface OpenSurfaceProps extends DatabaseSurfaceProps, OpenTable {
  surface: RefObject<HTMLElement | null>
}

function OpenSurface({ session, view, retry, readonly, surface, ...props }: OpenSurfaceProps) {
  const { onStatsChange, onEdit, onConfigApi } = props
  const translate = useTranslate()
  const cells = useRef<CellController>(null)
  const isReadonly = useRef(readonly)
  isReadonly.current = readonly
  const {
    name = '',
    records,
    allRecords,
    fields,
    allFields = fields,
    loading,
  } = useSyncExternalStore(view.store.subscribe, view.store.snapshot)
  const [rowCount, fieldCount] = [allRecords.length, allFields.length]

  // biome-ignore lint/correctness/useExhaustiveDependencies: a new listener alone is no news
  useEffect(() => {
    if (fieldCount && !loading) onStatsChange?.({ name, rowCount, fieldCount })
  }, [name, rowCount, fieldCount, loading])

  // biome-ignore lint/correctness/useExhaustiveDependencies: told once for each view store
  useEffect(() => {
    onConfigApi?.({
      current: () => view.store.getViewConfig() ?? {},
      apply: query => void view.change({ query }).catch(() => {}),
    })
  }, [view])

  // biome-ignore lint/correctness/useExhaustiveDependencies: told once for each view store
  useEffect(() => {
    const { tableId, wireTableId } = session
    const endOffer = offerTableContent({ tableId, wireTableId, view, surface: surface.current! })
    props.onExposeExport?.(() => exportCsv(view.store))
    return () => {
      endOffer()
      props.onExposeExport?.(null)
    }
  }, [session, view])

  /** Where every group is closed, or the table hasn't been in sight yet, no canvas is there to select the row in. */
  const addRow = useCallback(() => {
    if (cells.current) cells.current.addRow()
    else view.actions.addRow(view.newRow()).catch(() => {})
  }, [view])

  useEffect(() => {
    const { tableId, wireTableId } = session
    // What the host does to columns is done to this view's columns too.
    const handle = createTableHandle(
      tableId,
      { ...session, actions: view.actions },
      {
        wireTableId,
        isReadonly: () => isReadonly.current,
        onFieldAdded: fieldId => requestAnimationFrame(() => cells.current?.grid.showColumn(fieldId)),
      },
    )
    return getRuntime().bindTable?.({ ...handle, newRow: addRow })
  }, [session, view, addRow])

  useEffect(() => session.history.subscribe(() => session.history.canUndo() && onEdit?.()), [session, onEdit])

  const onKeyDown = useMemo(() => historyKeys(session), [session])
  const ownsPageKeys = props.hotkeyScope === undefined
  useEffect(() => {
    if (!ownsPageKeys) return undefined
    document.addEventListener('keydown', onKeyDown)
    return () => document.removeEventListener('keydown', onKeyDown)
  }, [ownsPageKeys, onKeyDown])

  const { isRead } = useSyncExternalStore(view.subscribe, view.state)
  const groupedBy = groupingField(view)
  const { presence, maxRows, staticView } = props
  const shownRows = records.length || DEFAULT_ROW_COUNT
  const height = (staticView ? 0 : TOOLBAR_HEIGHT) + heightOfTable(shownRows, readonly, maxRows)
  const table = { session, view, readonly, presence, maxRows, staticView, controller: cells }

  if (retry && !fieldCount) {
    return (
      <p className="grid-load-failed">
        {translate('memo.database.load.failed')}
        <Button data-size="small" data-export-exclude="" onClick={retry}>
          {translate('memo.database.retry')}
        </Button>
      </p>
    )
  }
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: undo and redo belong to everything in it
    <div onKeyDown={ownsPageKeys ? undefined : event => onKeyDown(event.nativeEvent)}>
      <Nearby height={height} stays>
        {!staticView && (
          <GridToolbar
            session={session}
            view={view}
            readonly={readonly}
            onNewRow={addRow}
            focusTable={() => cells.current?.focus()}
          />
        )}
        {!isRead ? (
          <GridSkeleton rows={DEFAULT_ROW_COUNT} />
        ) : groupedBy ? (
          <GroupedTable key={groupedBy.fieldId} {...table} field={groupedBy} />
        ) : (
          <GridTableCanvas {...table} />
        )}
      </Nearby>
    </div>
  )
}
