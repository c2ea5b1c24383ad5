import type { Editor, NodeViewProps } from '@tiptap/react'
import { Database, Download } from 'lucide-react'
import { type ReactNode, useCallback, useEffect, useRef, useState } from 'react'
import * as Y from 'yjs'
import { BindCardTapAndPress } from '../../../blocks/cards/CardShield.tsx'
import { useCardMenuHost } from '../../../blocks/cards/cardMenuHooks.ts'
import { useEditorEditable } from '../../../editing/focus/followEditable.ts'
import { getEditorSharedDoc } from '../../../editing/yjs/sharedDocument.ts'
import { getHostProps, useHostProps } from '../../../shell/config/hostConfiguration.ts'
import { usesNativeCardMenu } from '../../../shell/config/modes.ts'
import { isTablet } from '../../../shell/config/viewScene.ts'
import { hasEditRight } from '../../../shell/editRight.ts'
import { useTranslate } from '../../../shell/i18n.ts'
import { Button } from '../../../ui/controls/Button.tsx'
import { IconButton } from '../../../ui/controls/IconButton.tsx'
import { Icon } from '../../../ui/Icon.tsx'
import { addStyles } from '../../../ui/styleRoot.ts'
import {
  DEFAULT_ROW_COUNT,
  type GridTableNodeAttrs,
  getGridCacheKey,
  getRuntime,
  isGridCreatedHere,
  lookupTableId,
  newGridLocalId,
  readRowInitMode,
  rememberTableId,
  startTableIdentity,
  stopTableIdentity,
  subscribeTableIdentity,
  type Unavailable,
} from '../../core/index.ts'
import { isNativeHostMode } from '../../host/hostMode.ts'
import { registerGridRuntime } from '../../host/registerGridRuntime.ts'
import { useTableEditPermission } from '../../host/tableEditPermission.ts'
import { bindViewConfigCommands } from '../../host/viewConfigCommands.ts'
import { GridSkeleton } from '../canvas/GridSkeleton.tsx'
import {
  type ConfigApi,
  DatabaseSurface,
  PAGE_MAX_ROWS,
  type TableStats,
} from '../surface/DatabaseSurface.tsx'
import { useReturnedAccess } from '../surface/useReturnedAccess.ts'
import blockStyles from './GridBlock.css?inline'

addStyles(blockStyles, 'blocks')

/** Statistics are written once they have rested for so long, in ms. */
const STATS_DELAY = 1500

/** Whoever inserted the block knows how its table begins, so everybody else asks for it so much later, in ms. */
const HEAD_START = 4000

/** Gets a block its table on the server and shows it. */
export default function GridBlock({ editor, node, getPos, extension }: NodeViewProps) {
  registerGridRuntime()
  const translate = useTranslate()
  const props = useHostProps()
  const { tableId, localId, tableName, rowCount, fieldCount } = node.attrs as GridTableNodeAttrs
  const isStatic = extension.options.staticView === true
  const [ownKey] = useState(newGridLocalId)
  const tableKey = localId || tableId || ownKey
  const isEditable = useEditorEditable(editor)
  const mayEdit = useTableEditPermission(tableId || lookupTableId(localId))
  const isQuick = props?.editMode === 'quickCreate'
  const readonly = isStatic || isQuick || !hasEditRight(props) || !isEditable || mayEdit === false

  const [unavailable, setUnavailable] = useState<{ tableId: string; reason: Unavailable }>()
  const isUnavailable = tableId !== '' && unavailable?.tableId === tableId
  useReturnedAccess(isUnavailable ? tableId : undefined, () => setUnavailable(undefined))
  const [hasFailed, setHasFailed] = useState(false)
  const configApi = useRef<ConfigApi>(null)
  const exportFile = useRef<() => void>(null)
  const latest = useRef({ readonly, tableId })
  latest.current = { readonly, tableId }

  const write = useCallback(
    (attrs: Partial<GridTableNodeAttrs>) => {
      if (!latest.current.readonly) writeAttributes(editor, getPos(), attrs)
    },
    [editor, getPos],
  )
  const hasEdited = useRef(false)
  const noteEdit = useCallback(() => {
    if (hasEdited.current || latest.current.readonly || !latest.current.tableId) return
    hasEdited.current = true
    rewriteTableId(editor, latest.current.tableId)
  }, [editor])
  const writeStats = useStatsWriter(write, () => isGridCreatedHere(localId) || hasEdited.current)

  const isBegunHere =
    !tableId && (isGridCreatedHere(localId) || readRowInitMode(getGridCacheKey(), localId) === 'local')
  const isProvisional = isBegunHere && readRowInitMode(getGridCacheKey(), localId) !== 'server'
  const isShown = tableId ? !isUnavailable : isProvisional && !hasFailed

  const requestTable = useCallback(() => {
    setHasFailed(false)
    const { documentId, docLocalId, workspaceId } = getHostProps() ?? {}
    startTableIdentity(tableKey, {
      embedded: true,
      ...(documentId ? { parentId: documentId } : docLocalId && { parentLocalId: docLocalId }),
      ...(workspaceId && { workspaceId }),
    })
  }, [tableKey])

  useEffect(() => {
    if (tableId) return undefined
    if (!localId) write({ localId: tableKey })
    const unsubscribe = subscribeTableIdentity(result => {
      if (result.localId !== tableKey) return
      if (result.tableId) write({ tableId: result.tableId, localId: tableKey })
      else if (result.terminal) setHasFailed(true)
    })
    const isOurs = tableKey === ownKey || readRowInitMode(getGridCacheKey(), tableKey) !== undefined
    const isFirst = isOurs || isGridCreatedHere(tableKey)
    const timer = readonly ? undefined : setTimeout(requestTable, isFirst ? 0 : HEAD_START)
    return () => {
      clearTimeout(timer)
      unsubscribe()
      stopTableIdentity(tableKey)
    }
  }, [tableId, localId, tableKey, ownKey, readonly, write, requestTable])

  useEffect(() => {
    if (localId && tableId) rememberTableId(localId, tableId)
  }, [localId, tableId])

  useEffect(() => {
    if (!isShown) return undefined
    return bindViewConfigCommands({
      tableId: tableKey,
      wireTableId: () => latest.current.tableId || undefined,
      current: () => configApi.current?.current() ?? {},
      apply: query => configApi.current?.apply(query),
      isReadonly: () => latest.current.readonly,
    })
  }, [isShown, tableKey])

  const menuHost = useCardMenuHost({
    editor,
    getPos,
    nodeType: 'gridTable',
    enabled: !readonly && usesNativeCardMenu(),
  })

  let content: ReactNode
  if (isShown) {
    const hasPresence =
      Boolean(tableId) && !isStatic && !isQuick && !props?.publicReadOnly && !isNativeHostMode()
    content = (
      <>
        <DatabaseSurface
          tableId={tableKey}
          wireTableId={() => latest.current.tableId || lookupTableId(localId) || undefined}
          initialName={tableName}
          adoptFrom={localId && tableId ? tableId : undefined}
          readonly={readonly}
          presence={hasPresence ? 'on-selection' : undefined}
          staticView={isStatic || undefined}
          viewBarMode={isTablet() ? 'responsive' : undefined}
          maxRows={PAGE_MAX_ROWS}
          hotkeyScope="surface"
          onConfigApi={api => {
            configApi.current = api
          }}
          onStatsChange={writeStats}
          onEdit={noteEdit}
          onExposeExport={run => {
            exportFile.current = run
          }}
          onUnavailable={reason => setUnavailable({ tableId, reason })}
        />
        <div className="grid-block-footer" contentEditable={false} data-export-exclude="">
          <Icon icon={Database} size={20} />
          {translate('memo.database.label')}
          <span>·</span>
          {translate('memo.database.block.stats', { rows: rowCount, fields: fieldCount })}
          {getRuntime().saveFile && (
            <IconButton
              icon={Download}
              data-size="small"
              label={translate('memo.database.export')}
              onClick={() => exportFile.current?.()}
            />
          )}
        </div>
      </>
    )
  } else if (isUnavailable) {
    const isDeleted = unavailable.reason === 'deleted'
    content = (
      <p className="grid-block-notice">
        {translate(isDeleted ? 'memo.database.unavailable.deleted' : 'memo.database.load.nopermission')}
      </p>
    )
  } else if (hasFailed) {
    content = (
      <p className="grid-block-notice">
        {translate('memo.database.create.failed')}
        <Button data-size="small" data-export-exclude="" onClick={requestTable}>
          {translate('memo.database.retry')}
        </Button>
      </p>
    )
  } else content = <GridSkeleton rows={DEFAULT_ROW_COUNT} label={translate('memo.database.syncing')} />

  return (
    <div ref={menuHost} contentEditable={false}>
      <BindCardTapAndPress>{content}</BindCardTapAndPress>
    </div>
  )
}

/**
 * Writes the last report once no other has come for a while, or when the block goes. Pages that only look on let the others
 * write first: what they write counts as a colleague's work, which undo leaves alone.
 */
function useStatsWriter(
  write: (attrs: Partial<GridTableNodeAttrs>) => void,
  isWorkedOnHere: () => boolean,
): (stats: TableStats) => void {
  const latestIsWorkedOnHere = useRef(isWorkedOnHere)
  latestIsWorkedOnHere.current = isWorkedOnHere
  const pending = useRef<{ stats: TableStats; timer: ReturnType<typeof setTimeout> }>(null)
  const flush = useCallback(() => {
    if (!pending.current) return
    const { stats, timer } = pending.current
    clearTimeout(timer)
    pending.current = null
    write({ tableName: stats.name, rowCount: stats.rowCount, fieldCount: stats.fieldCount })
  }, [write])
  useEffect(() => flush, [flush])
  return useCallback(
    stats => {
      clearTimeout(pending.current?.timer)
      const delay = STATS_DELAY + (latestIsWorkedOnHere.current() ? 0 : HEAD_START)
      pending.current = { stats, timer: setTimeout(flush, delay) }
    },
    [flush],
  )
}

/**
 * Undoing the insertion of a block leaves it there when others have written in it. The rows aren't in the memo, so whoever
 * changes them writes the block's table id again.
 */
function rewriteTableId(editor: Editor, tableId: string) {
  const yDoc = getEditorSharedDoc(editor)
  const isBlock = (element: unknown) =>
    element instanceof Y.XmlElement && element.getAttribute('tableId') === tableId
  yDoc?.transact(() => {
    const blocks = yDoc.getXmlFragment('default').createTreeWalker(isBlock)
    for (const block of blocks) (block as Y.XmlElement).setAttribute('tableId', tableId)
  })
}

/** Changes the block without a step in the history: nobody did it. */
function writeAttributes(editor: Editor, pos: number | undefined, attrs: Partial<GridTableNodeAttrs>) {
  const node = pos === undefined || editor.isDestroyed ? null : editor.state.doc.nodeAt(pos)
  if (node?.type.name !== 'gridTable') return
  const changes = Object.entries(attrs).filter(([name, value]) => node.attrs[name] !== value)
  if (!changes.length) return
  const { tr } = editor.state
  for (const [name, value] of changes) tr.setNodeAttribute(pos!, name, value)
  editor.view.dispatch(tr.setMeta('addToHistory', false))
}
