import {
  createViewStore,
  type GridSession,
  generateObjectId,
  sortTextOf,
  type ViewConfigChanges,
  type ViewEntry,
  type ViewIntent,
  type ViewTarget,
} from '../../../src/rizi3/grid/core/index.ts'
import { make } from '../make.ts'
import { arrange } from './arrange.ts'

const NEXT_DIRECTION = { none: 'asc', asc: 'desc', desc: 'none' } as const

/** The views of a table as buttons, and what people can do to them. `store` is the table as the chosen one shows it. */
export function tableViews({ drafts, store: table }: GridSession, report: (error: unknown) => void) {
  const store = createViewStore(table, { textOf: sortTextOf })
  const tabs = make('span', { role: 'group', ariaLabel: 'Views' })
  let buttons = new Map<string, HTMLElement>()
  let chosen: ViewTarget | undefined
  let shown: ViewEntry | undefined
  let reading = 0

  const run = (work: () => Promise<unknown>) => () => void work().catch(report)
  const act = (intent: ViewIntent) => drafts.admit(generateObjectId(), intent)
  const change = async (changes: ViewConfigChanges) =>
    shown && act({ kind: 'saveConfig', target: shown.target, changes })

  const name = make('input', {
    ariaLabel: 'Name of the view',
    onchange: run(rename),
  })
  const search = make('input', {
    type: 'search',
    placeholder: 'First column has …',
    ariaLabel: 'Filter',
    onchange: run(filterRows),
  })
  const showAll = make('button', {
    textContent: 'Show hidden columns',
    onclick: run(() => change({ columns: hidden().map(({ fieldId }) => ({ fieldId, show: true })) })),
  })
  const hidden = () => store.getColumns()?.filter(column => column.show === false) ?? []

  async function rename() {
    if (shown) await act({ kind: 'rename', target: shown.target, name: name.value })
  }
  async function filterRows() {
    const [{ fieldId }] = table.snapshot().fields
    const condition = { fieldId, operator: 'contains', value: search.value }
    await change({ query: { filter: search.value ? { conjunction: 'and', conditions: [condition] } : null } })
  }
  async function select(target: ViewTarget) {
    chosen = target
    await drafts.select(target)
  }
  async function add(intent: ViewIntent) {
    const { operation } = await act(intent)
    await select(operation.target)
  }
  const button = (textContent: string, work: () => Promise<unknown>) =>
    make('button', { textContent, onclick: run(work) })

  /** Shows the views as they are now. An older reading that ends later changes nothing. */
  async function show() {
    const mine = ++reading
    const entries = await drafts.list(true)
    chosen ??= drafts.snapshot()?.active ?? { viewId: table.snapshot().viewId ?? '' }
    const target = await drafts.selection(chosen)
    if (!target) return
    const entry = await drafts.get(await drafts.resolve(target), true)
    if (mine !== reading) return
    shown = entry
    store.setColumns(entry.columns)
    store.setViewConfig(entry.config)
    store.setViewId(entry.target.viewId)
    buttons = new Map(
      entries.map(each => {
        const key = JSON.stringify(each.target)
        const tab = buttons.get(key) ?? button('', () => select(each.target))
        tab.textContent = each.name + (each.syncState === 'synced' ? '' : ` (${each.syncState})`)
        tab.ariaPressed = String(key === JSON.stringify(entry.target))
        return [key, tab]
      }),
    )
    arrange(tabs, [...buttons.values()])
    if (document.activeElement !== name) name.value = entry.name
    const { filter } = entry.config
    const [condition] = filter && 'conditions' in filter ? filter.conditions : []
    if (document.activeElement !== search) {
      search.value = condition && 'value' in condition ? String(condition.value) : ''
    }
    showAll.hidden = !hidden().length
  }

  drafts.attach(() => true)
  drafts.subscribe(run(show))
  return {
    store,
    show,
    element: make('nav', {}, [
      tabs,
      button('New view', () => add({ kind: 'create', name: `View ${tabs.childElementCount + 1}` })),
      button(
        'Copy view',
        async () => shown && add({ kind: 'duplicate', source: shown.target, name: `${shown.name} copy` }),
      ),
      button('Delete view', async () => shown && act({ kind: 'delete', target: shown.target })),
      name,
      search,
      showAll,
    ]),
    /** Sorts by a column: first up, then down, then not any more. */
    async sortBy(fieldId: string) {
      const direction = NEXT_DIRECTION[directionOf(store.getViewConfig()?.sorts, fieldId)]
      await change({ query: { sorts: direction === 'none' ? [] : [{ fieldId, direction }] } })
    },
    hide: (fieldId: string) => change({ columns: [{ fieldId, show: false }] }),
  }
}

export function directionOf(
  sorts: readonly { fieldId: string; direction: 'asc' | 'desc' }[] = [],
  fieldId: string,
): keyof typeof NEXT_DIRECTION {
  return sorts.find(sort => sort.fieldId === fieldId)?.direction ?? 'none'
}
