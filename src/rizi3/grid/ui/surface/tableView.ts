import { createEmitter } from '../../../../common/createEmitter.ts'
import {
  type Cells,
  createViewStore,
  defaultColumns,
  type GridField,
  type GridSession,
  generateObjectId,
  manageNow,
  mergeColumns,
  reorderColumns,
  reportError,
  sortTextOf,
  t,
  type ViewColumn,
  type ViewConfigChanges,
  type ViewEntry,
  type ViewIntent,
  type ViewQuery,
  type ViewTarget,
  viewConfigPatch,
  type WriteActions,
  withFormulas,
  wrapFieldActions,
} from '../../core/index.ts'
import { watchLeaving } from '../saveBeforeLeaving.ts'
import { cellsOfFilter } from './cellsOfFilter.ts'
import { createShownStore, type ShownStore } from './shownStore.ts'
import { createViewPreferences, type ShownPreferences, viewKey } from './viewPreferences.ts'

interface TableViewState {
  entries: readonly ViewEntry[]
  /** The view that is shown; nothing until it is read. */
  shown?: ViewEntry
  /** It is known which view the rows are shown in, or that the table has none yet. */
  isRead: boolean
}

/** A table as one of its views shows it, with everything that can be done to it there. */
export interface TableView {
  store: ShownStore
  actions: WriteActions
  preferences: ShownPreferences
  /** What a new row holds from the start. */
  newRow(): Cells
  /** The same view with some of its rows: places among rows are places among those. `newRow` is what they have in common. */
  withRows(store: ShownStore, newRow: Cells): TableView
  state(): TableViewState
  subscribe(listener: () => void): () => void
  /** Reads the views again, after the table was opened. Never rejects. */
  read(): Promise<void>
  /** Asks the server for the shown view's configuration: nobody is told when a colleague changes it. Never rejects. */
  refresh(): Promise<void>
  /** Changes the shown view's configuration: at once here, then everywhere. */
  change(changes: ViewConfigChanges): Promise<void>
  /** Shows another view, which may still be in the making. What is changed from now on belongs to it. */
  select(target: ViewTarget | Promise<ViewTarget>): Promise<void>
  /** Creates, renames, copies, deletes or reorders views; gives the view that it was done to. */
  manage(intent: ViewIntent): Promise<ViewTarget>
  /** Sends again what the server has refused of a view. */
  retry(target: ViewTarget): Promise<void>
  dispose(): void
}

interface Options {
  /** The only view that is shown, whatever is selected elsewhere. */
  viewId?: string
  canWrite(): boolean
}

export function createTableView(session: GridSession, { viewId, canWrite }: Options): TableView {
  const { drafts } = session
  const store = createShownStore(createViewStore(withFormulas(session.store), { textOf: sortTextOf }))
  const preferences = createViewPreferences(session)
  const updates = createEmitter()
  let state: TableViewState = { entries: [], isRead: false }
  let chosen: ViewTarget | undefined = viewId ? { viewId } : undefined
  /** What a reader has changed in each view. It is theirs, and stored nowhere. */
  const own = new Map<string, ViewConfigChanges>()
  /** Changes that are shown here and aren't stored yet: what is read meanwhile lacks them. */
  let unstored = 0
  /** Resolves once the view is shown that was selected last. */
  let selecting: Promise<void> | undefined
  let reading = 0
  let newest: Promise<void> | undefined
  let isDisposed = false

  function show(query: ViewQuery, columns: readonly ViewColumn[] | undefined) {
    store.setColumns(columns)
    store.setViewConfig(query)
  }

  function showChanges({ query, columns, columnOrder }: ViewConfigChanges) {
    const before = store.getColumns() ?? defaultColumns(session.store.snapshot().fields)
    const merged = columns ? mergeColumns(before, columns) : before
    show({ ...store.getViewConfig(), ...query }, columnOrder ? reorderColumns(merged, columnOrder) : merged)
  }

  function keepOwn(target: ViewTarget, changes: ViewConfigChanges) {
    const known = own.get(viewKey(target))
    const query = { ...known?.query, ...changes.query }
    const columns = mergeColumns(known?.columns ?? [], changes.columns ?? [])
    own.set(viewKey(target), { ...known, ...changes, query, columns })
  }

  /** Resolves once the newest reading is shown: an older one that ends later changes nothing. */
  function read(): Promise<void> {
    newest = readNow(++reading)
    return newest
  }

  /** The view that a reader has chosen last, else the table's default one. */
  async function chosenBefore(): Promise<ViewTarget> {
    const stored = await session.persistence.viewPreferences.get(session.tableId)
    return { viewId: stored?.selectedViewId ?? store.snapshot().viewId ?? '' }
  }

  async function readNow(mine: number): Promise<void> {
    const entries = await drafts.list(true)
    const target = await drafts.selection(chosen ?? drafts.snapshot()?.active ?? (await chosenBefore()))
    const shown = target && (await drafts.get(await drafts.resolve(target), true))
    const former = state.shown && (await drafts.resolve(state.shown.target))
    if (isDisposed) return
    if (mine !== reading) return newest
    const isOther = shown && former && viewKey(former) !== viewKey(shown.target)
    if (isOther && !shown.configLoaded && entries.some(({ target }) => viewKey(target) === viewKey(former))) {
      // It would show all rows under its name.
      chosen = former
      throw new Error('view-unavailable')
    }
    if (shown) preferences.open(shown.target, former && viewKey(former) === viewKey(shown.target))
    if (shown && !unstored) {
      chosen ??= shown.target
      show(shown.config, shown.columns)
      const changes = own.get(viewKey(shown.target))
      if (changes && !canWrite()) showChanges(changes)
      store.setViewId(shown.target.viewId)
    }
    setState({ entries, shown })
  }

  function setState(next: Omit<TableViewState, 'isRead'>) {
    // Without the server, or once the table has been opened, no view means that there is none yet.
    const hasNone = !session.wireTableId() || store.snapshot().loading === false
    state = { ...next, isRead: next.shown !== undefined || hasNone }
    updates.emit()
  }

  async function tryToRead(): Promise<void> {
    try {
      await read()
    } catch (error) {
      if (isDisposed) return
      // A table without views yet is read again once it has some.
      console.warn('[grid] views unavailable', error)
      setState(state)
    }
  }
  const readSoon = () => void tryToRead()

  let fields: readonly GridField[] = []
  /**
   * The rows that this device keeps are there before the server answers, and so is their view. Sorting, grouping and filters
   * by a column go with it, and come back when its deletion or conversion is undone.
   */
  function readWithFields() {
    const before = fields
    fields = session.store.snapshot().fields
    if (fields.length && fields !== before) readSoon()
  }

  async function refresh(): Promise<void> {
    const target = state.shown && (await drafts.resolve(state.shown.target).catch(() => undefined))
    if (target?.viewId && (await session.views.refresh(target.viewId).catch(() => null))) await tryToRead()
  }

  async function selectNow(selected: ViewTarget | Promise<ViewTarget>): Promise<void> {
    const target = await selected
    chosen = target
    await read()
    // Another one may have been selected since.
    if (chosen !== target) return
    if (drafts.available && canWrite()) await drafts.select(target)
    else if (target.viewId) await session.persistence.viewPreferences.select(session.tableId, target.viewId)
  }

  async function change(changes: ViewConfigChanges): Promise<void> {
    while (selecting) await selecting
    const target = canWrite() ? state.shown?.target : undefined
    if (state.shown && !target) keepOwn(state.shown.target, changes)
    unstored++
    showChanges(changes)
    try {
      if (target && drafts.available) {
        await drafts.admit(generateObjectId(), { kind: 'saveConfig', target, changes })
      } else if (target?.viewId) {
        await session.actions.saveViewConfig(viewConfigPatch(changes, target.viewId))
      }
    } catch (error) {
      const message = t('common.operation.failed.label')
      reportError({ kind: 'saveFailed', step: 'view/config', message, detail: error })
      throw error
    } finally {
      unstored--
      if (target) readSoon()
    }
  }

  const endings = [
    session.store.subscribe(readWithFields),
    watchLeaving(() => unstored > 0 || session.isStoring() || session.isSending()),
    drafts.attach(canWrite),
    drafts.available ? drafts.subscribe(readSoon) : session.views.subscribe(readSoon),
    preferences.subscribe(() => store.setSearch(preferences.get().search ?? '')),
  ]
  readWithFields()
  const actionsOn = (shown: ShownStore) => wrapFieldActions(session, shown, change)
  const view: TableView = {
    store,
    actions: actionsOn(store),
    preferences,
    newRow() {
      const { fields, allFields = fields } = store.snapshot()
      return cellsOfFilter(store.getViewConfig()?.filter, allFields)
    },
    withRows: (rows, newRow) => ({
      ...view,
      store: rows,
      actions: actionsOn(rows),
      newRow: () => ({ ...view.newRow(), ...newRow }),
    }),
    state: () => state,
    subscribe: updates.subscribe,
    change,
    async select(target) {
      const isShown = selectNow(target)
      const settled = isShown
        .catch(() => {})
        .then(() => {
          if (selecting === settled) selecting = undefined
        })
      selecting = settled
      await isShown
    },
    async manage(intent) {
      if (!drafts.available) return manageNow(session.actions.manageView, intent)
      const { operation } = await drafts.admit(generateObjectId(), intent)
      return operation.target
    },
    retry: drafts.retry,
    read: tryToRead,
    refresh,
    dispose() {
      isDisposed = true
      for (const end of endings) end()
      store.dispose()
    },
  }
  return view
}
