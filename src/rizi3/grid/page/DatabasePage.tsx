import { Suspense, useEffect, useRef, useState } from 'react'
import { getHostProps, useHostProps } from '../../shell/config/hostConfiguration.ts'
import { viewScene } from '../../shell/config/viewScene.ts'
import { hasEditRight } from '../../shell/editRight.ts'
import { useTranslate } from '../../shell/i18n.ts'
import { Button } from '../../ui/controls/Button.tsx'
import { ErrorBoundary } from '../../ui/ErrorBoundary.tsx'
import { onDemand } from '../../ui/onDemand.ts'
import {
  getGridCacheKey,
  lookupTableId,
  rememberTableId,
  resolveRowInitMode,
  startTableIdentity,
  stopTableIdentity,
  subscribeTableIdentity,
  type Unavailable,
} from '../core/index.ts'
import { isNativeHostMode } from '../host/hostMode.ts'
import { registerGridRuntime } from '../host/registerGridRuntime.ts'
import { useTableEditPermission } from '../host/tableEditPermission.ts'
import { bindViewConfigCommands } from '../host/viewConfigCommands.ts'
import { type ConfigApi, DatabaseSurface } from '../ui/surface/DatabaseSurface.tsx'
import { useReturnedAccess } from '../ui/surface/useReturnedAccess.ts'
import { bindGridContentRequest } from './contentRequest.ts'
import './databasePageStyles.ts'
import { DatabasePageContainer } from './DatabasePageContainer.tsx'
import { markDesktopGridInit } from './desktopInit.ts'
import { emitGridPresence } from './gridPresence.ts'

const DocumentComments = onDemand(() => import('../../comments/document/DocumentComments.tsx'))

interface DatabasePageProps {
  /** The database that the page's path names. */
  memoId?: string
  /** The host frames the page and names it. */
  embedded?: boolean
  preview?: boolean
}

/** A database on a page of its own. */
export default function DatabasePage({ memoId, embedded = false, preview = false }: DatabasePageProps) {
  registerGridRuntime()
  const translate = useTranslate()
  const props = useHostProps()
  const documentId = memoId || props?.documentId || ''
  const localId = (!memoId && props?.docLocalId) || ''
  // A new table gets its id while the page is open, and what was typed before stays with it.
  const [tableKey, setTableKey] = useState(localId || documentId)
  if (!tableKey && (localId || documentId)) setTableKey(localId || documentId)
  const tableId = documentId || lookupTableId(tableKey)

  const mayEdit = useTableEditPermission(tableId)
  const readonly = preview || !hasEditRight(props) || mayEdit === false
  const scene = viewScene(props)
  const [name, setName] = useState(props?.docName ?? '')
  const [unavailable, setUnavailable] = useState<Unavailable>()
  useReturnedAccess(unavailable && tableId, () => setUnavailable(undefined))
  const [hasFailed, setHasFailed] = useState(false)
  const configApi = useRef<ConfigApi>(null)
  const latest = useRef({ readonly, tableId, tableKey })
  latest.current = { readonly, tableId, tableKey }

  useEffect(() => {
    if (documentId && documentId !== tableKey) rememberTableId(tableKey, documentId)
  }, [documentId, tableKey])

  const isNew = Boolean(tableKey) && !documentId
  useEffect(() => {
    if (!isNew || readonly || hasFailed) return undefined
    const { isPC = false, appVersion: desktopVersion, workspaceId } = getHostProps() ?? {}
    const account = getGridCacheKey()
    const page = { account, localId: tableKey, embedded, scene, preview, readonly, documentId: '' }
    markDesktopGridInit({ ...page, desktop: isPC, desktopVersion })
    const unsubscribe = subscribeTableIdentity(result => {
      if (result.localId === tableKey && !result.tableId && result.terminal) setHasFailed(true)
    })
    resolveRowInitMode(account, tableKey)
    startTableIdentity(tableKey, { embedded: false, ...(workspaceId && { workspaceId }) })
    return () => {
      unsubscribe()
      stopTableIdentity(tableKey)
    }
  }, [isNew, readonly, hasFailed, tableKey, embedded, scene, preview])

  useEffect(() => {
    if (!tableKey) return undefined
    const endings = [
      bindGridContentRequest(() => latest.current.tableId || tableKey),
      bindViewConfigCommands({
        tableId: tableKey,
        wireTableId: () => latest.current.tableId || undefined,
        current: () => configApi.current?.current() ?? {},
        apply: query => configApi.current?.apply(query),
        isReadonly: () => latest.current.readonly,
      }),
    ]
    if (!preview) endings.push(emitGridPresence(tableKey, localId))
    return () => {
      for (const end of endings) end()
    }
  }, [tableKey, preview, localId])

  let content = (
    <DatabaseSurface
      tableId={tableKey}
      wireTableId={() => latest.current.tableId || lookupTableId(tableKey) || undefined}
      adoptFrom={documentId && documentId !== tableKey ? documentId : undefined}
      readonly={readonly}
      presence={preview || isNativeHostMode() ? undefined : 'on-selection'}
      onConfigApi={api => {
        configApi.current = api
      }}
      onStatsChange={stats => setName(stats.name)}
      onUnavailable={setUnavailable}
    />
  )
  if (unavailable || !tableKey) {
    const isForbidden = unavailable === 'forbidden'
    const text = isForbidden ? 'memo.database.load.nopermission' : 'memo.database.unavailable.deleted'
    content = <p className="database-page-message">{translate(text)}</p>
  }
  return (
    <main className={`database-page ${embedded && scene !== 'web' ? 'database-page-app' : ''}`}>
      <DatabasePageContainer embedded={embedded} scene={scene} editable={!readonly}>
        {!embedded && name && <h1 className="database-page-title">{name}</h1>}
        {hasFailed && (
          <p className="database-page-message">
            {translate('memo.database.create.failed')}{' '}
            <Button data-size="small" onClick={() => setHasFailed(false)}>
              {translate('memo.database.retry')}
            </Button>
          </p>
        )}
        <div className="database-page-content">{content}</div>
        {!preview && !unavailable && (
          <ErrorBoundary fallback={null}>
            <Suspense>
              <div className="database-page-comments">
                <DocumentComments />
              </div>
            </Suspense>
          </ErrorBoundary>
        )}
      </DatabasePageContainer>
    </main>
  )
}
