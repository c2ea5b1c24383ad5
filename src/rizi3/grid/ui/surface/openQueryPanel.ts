import { getRuntime, type ViewQuery } from '../../core/index.ts'
import { elementAnchor } from '../popovers/popoverAnchor.ts'
import type { TableView } from './tableView.ts'

const NOTHING = { filter: null, sorts: [], groups: [] }

/** Opens the panel in which a view is filtered, sorted or grouped. */
export function openQueryPanel(
  view: TableView,
  tableId: string,
  part: keyof typeof NOTHING,
  button: HTMLElement,
): void {
  const { store } = view
  const { fields, allFields = fields } = store.snapshot()
  const requestFor = <Part extends typeof part>(name: Part) => ({
    tableId,
    anchor: elementAnchor(button),
    fields: allFields,
    getValue: () => (store.getViewConfig()?.[name] ?? NOTHING[name]) as NonNullable<ViewQuery[Part]>,
    subscribe: store.subscribe,
    refreshed: view.refresh(),
    onChange: (value: ViewQuery[Part]) => void view.change({ query: { [name]: value } }).catch(() => {}),
  })
  const { panels } = getRuntime()
  if (part === 'filter') panels?.filter?.(requestFor('filter'))
  else if (part === 'sorts') panels?.sort?.(requestFor('sorts'))
  else panels?.group?.(requestFor('groups'))
}
