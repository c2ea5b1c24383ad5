import type { DispatchLedger, ServerAnswer, ViewCommand } from '../flush/dispatchLedger.ts'
import type { OpJournal } from '../journal/opJournal.ts'
import type { RequestOf } from '../model/request.ts'
import type { GridView, ViewColumn } from '../model/view.ts'
import type { ViewOperation, ViewWorkState } from '../model/viewIntent.ts'
import { defaultColumns } from '../query/columns.ts'
import { supportsSharedGroup } from '../query/viewWrites.ts'
import type { GridPersistence } from '../storage/persistence.ts'
import type { GridStore } from '../store/gridStore.ts'
import { createViewDraftWorkspace, type ViewDraftWorkspace } from './draftWorkspace.ts'
import type { ViewCatalog } from './viewCatalog.ts'

/** What the view drafts get from the session that they belong to. */
export interface ViewDraftsOptions {
  session: {
    tableId: string
    persistence: GridPersistence
    journal: Pick<OpJournal, 'listAll'>
    views: ViewCatalog
    store: Pick<GridStore, 'snapshot'>
  }
  isActive(): boolean
  newId(): string
  clientId: string
  isOnline(): boolean
  sendConfig(request: RequestOf<'view/config'>): Promise<ServerAnswer>
  sendManagement?(command: ViewCommand, serverTableId: string): Promise<ServerAnswer>
  dispatchLedger?: DispatchLedger
  /** The request as it leaves the page. */
  outboundRequest?(request: RequestOf<'view/config'>): RequestOf<'view/config'>
  /** The server's id of the table, when it has one. */
  wireTableId?(): string | undefined
  /** Told of every operation that this page completes, when somebody else may take the table over. */
  recordConfirmation?(confirmation: ViewConfirmation): unknown
  readServerViews?(): Promise<readonly GridView[] | null | undefined>
  requestFlush(): void
  /** Sends what waits, at once. */
  flushQueue(): Promise<unknown>
  onError(error: unknown): void
  canAdmit?(): boolean
  isAdmissionOnline?(): boolean
  now?(): number
}

export interface ViewConfirmation {
  opIds: readonly string[]
  outcome: 'success' | 'cancelled'
  view?: Pick<GridView, 'viewId' | 'name' | 'type' | 'tableId'>
}

/** What the parts of the view drafts share. */
export interface DraftContext extends ViewDraftsOptions {
  workspace: ViewDraftWorkspace
  /** Without a storage that outlives the page there is no workspace to use. */
  available: boolean
  now(): number
  /** Whether this page may change the table's views now. */
  canWrite(): boolean
  /** The server's views when a new one was asked for on this page, by operation. */
  viewsBefore: Map<string, readonly string[]>
  /** Reads the workspace again; a table without one has nothing pending. */
  refresh(): Promise<ViewWorkState>
  /** Reads the workspace again and tells everybody. */
  changed(): Promise<void>
}

export function createDraftContext(
  options: ViewDraftsOptions,
  isAllowed: () => boolean,
  isCurrent: () => boolean,
  onChange: (state: ViewWorkState, isNews: boolean) => void,
): DraftContext {
  const { tableId, persistence } = options.session
  const now = options.now ?? Date.now
  const available = persistence.durable
  const workspace = createViewDraftWorkspace({
    tableId,
    persistence,
    newId: options.newId,
    clientId: options.clientId,
    isAllowed,
    isCurrent,
    now,
  })
  async function read(isNews: boolean): Promise<ViewWorkState> {
    if (!available) return { tableId, stateVersion: 0, views: [], mappings: [], operations: [] }
    const state = await workspace.read()
    onChange(state, isNews)
    return state
  }
  return {
    ...options,
    workspace,
    available,
    now,
    canWrite: isAllowed,
    viewsBefore: new Map(),
    refresh: () => read(false),
    changed: async () => void (await read(true)),
  }
}

/** Whether a configuration change groups by a field whose groups the server can't form. */
export function hasDeferredGrouping(
  { session }: DraftContext,
  { intent }: Pick<ViewOperation, 'intent'>,
): boolean {
  const group = intent.kind === 'saveConfig' ? intent.changes.query?.groups?.[0] : undefined
  if (!group) return false
  const field = session.store.snapshot().fields.find(each => each.fieldId === group.fieldId)
  return !supportsSharedGroup(field?.uidt)
}

export function columnsOfTable({ session }: Pick<DraftContext, 'session'>): ViewColumn[] {
  return defaultColumns(session.store.snapshot().fields)
}
