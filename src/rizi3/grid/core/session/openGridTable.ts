import type { WriteActions } from '../actions/writeActions.ts'
import { getGridTable } from '../flush/gridApi.ts'
import { CODE } from '../model/contract.ts'
import { seedLocalSkeleton } from '../reconcile/localSkeleton.ts'
import { getRuntime, reportError, t } from '../runtime.ts'
import { gridTrace } from '../trace.ts'
import type { GridSession } from './gridSession.ts'
import { gridSessions, type HeldTable } from './gridSessions.ts'

interface OpenOptions {
  /** Another id of the same table, whose unsent writes it takes over. */
  formerTableId?: string
  isReadonly?(): boolean
  /** The server won't show the table. */
  onUnavailable?(reason: Unavailable): void
}

export type Unavailable = 'deleted' | 'forbidden'

/** A new table starts with so many empty rows. */
export const DEFAULT_ROW_COUNT = 3

/** The name that the server gives the first column of a new table. */
const SERVER_NAME = 'Name'

const REASONS: Readonly<Record<number, Unavailable>> = {
  [CODE.forbidden]: 'forbidden',
  [CODE.notFound]: 'deleted',
}

/**
 * Opens a table once for all who show it: what this device keeps of it, then what the server has. It gives false when it has
 * to be opened again, because the server couldn't be read.
 */
export async function openGridTable(
  { session, key }: HeldTable,
  options: OpenOptions = {},
): Promise<boolean> {
  await gridSessions.waitForCleanup(key, session)
  return gridSessions.ensureOpened(key, () => open(session, options), session)
}

async function open(session: GridSession, options: OpenOptions): Promise<boolean> {
  const { store } = session
  try {
    await session.adoptFrom(options.formerTableId)
    const { pendingCount } = await session.openFromCache()
    if (!session.isActive()) return false
    if (!store.snapshot().fields.length) store.setBase({ kind: 'setMeta', loading: true })
    if (pendingCount) session.requestFlush()
    if (!session.wireTableId()) await seedLocalSkeleton(session)
    else if ((await session.reconcile()).kind === 'failed') return await explainFailure(session, options)
    if (session.isActive() && !options.isReadonly?.())
      await session.history.withoutRecording(actions => begin(session, actions))
  } finally {
    store.setBase({ kind: 'setMeta', loading: false })
  }
  const pending = store.pendingCount()
  if (session.isActive()) getRuntime().onOpenSettled?.({ tableId: session.tableId, pending })
  return session.isActive()
}

/** Gives a new table its first rows, and its first column a name that people can read. Both happen once. */
async function begin(session: GridSession, actions: WriteActions) {
  const { tableId, store } = session
  const { rowInitialization } = getRuntime()
  const mode = rowInitialization?.(tableId) ?? (session.wireTableId() ? undefined : 'local')
  if (!rowInitialization || !mode) return
  const { seededRows, primaryNameInitialized } = (await session.getMeta()) ?? {}
  const { fields, allRecords } = store.snapshot()
  if (mode === 'local' && !seededRows && fields.length === 1 && !allRecords.length) {
    await actions.batch('addRow', async together => {
      for (let row = 0; row < DEFAULT_ROW_COUNT; row++) await together.addRow()
    })
    await session.patchMeta({ seededRows: true })
    gridTrace('seed:rows-once', { 表: tableId })
  }
  const primary = fields.find(field => field.isPrimary)
  const label = t('common.name.label')
  if (primaryNameInitialized || !primary || !session.wireTableId() || label === 'common.name.label') return
  if (primary.name === SERVER_NAME && label !== SERVER_NAME)
    await actions.updateField(primary, { name: label })
  await session.patchMeta({ primaryNameInitialized: true })
}

/** Tells why the server's table couldn't be read. With rows on this device nothing is amiss for now. */
async function explainFailure(session: GridSession, { onUnavailable }: OpenOptions): Promise<boolean> {
  const { store, tableId } = session
  const wireTableId = session.wireTableId()
  const answer = wireTableId
    ? await getGridTable(wireTableId).catch(error => ({ code: -1, msg: String(error) }))
    : null
  if (!session.isActive()) return false
  const { code = -1, msg = '' } = answer ?? {}
  const hasData = store.snapshot().fields.length > 0
  console.warn('[grid] load failed', { tableId, code, msg, 本地有数据: hasData })
  const reason = REASONS[code]
  if (reason) onUnavailable?.(reason)
  if (reason && onUnavailable) return true
  if (!hasData) {
    const isForbidden = code === CODE.forbidden
    reportError({
      kind: isForbidden ? 'permissionDenied' : 'loadFailed',
      step: 'table/get',
      message: t(isForbidden ? 'memo.database.load.nopermission' : 'memo.database.load.failed'),
      detail: { tableId, code, msg },
    })
  }
  return false
}
