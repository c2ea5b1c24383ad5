import { getRuntime, type ViewQuery } from '../../core/index.ts'
import { elementAnchor } from '../popovers/popoverAnchor.ts'
import type { ViewPanelRequest } from '../runtimeHooks.ts'
import type { TableView } from './tableView.ts'

/** The same list each time: a new one would count as a change. */
const NONE: readonly never[] = []

/** Opens the panel in which a view is filtered, sorted or grouped. */
export function openQueryPanel(
  view: TableView,
  tableId: string,
  setting: 'filter' | 'sorts' | 'groups',
  button: HTMLElement,
): void {
  const { store } = view
  const { fields, allFields = fields } = store.snapshot()
  const requestFor = <Value>(
    read: (query: ViewQuery) => Value,
    write: (value: Value) => ViewQuery,
  ): ViewPanelRequest<Value> => ({
    tableId,
    anchor: elementAnchor(button),
    fields: allFields,
    getValue: () => read(store.getViewConfig() ?? {}),
    subscribe: store.subscribe,
    refreshed: view.refresh(),
    onChange: value => void view.change({ query: write(value) }).catch(() => {}),
  })
  const { panels } = getRuntime()
  if (setting === 'filter') {
    panels?.filter?.(
      requestFor(
        query => query.filter ?? null,
        filter => ({ filter }),
      ),
    )
  } else if (setting === 'sorts') {
    panels?.sort?.(
      requestFor(
        query => query.sorts ?? NONE,
        sorts => ({ sorts }),
      ),
    )
  } else {
    panels?.group?.(
      requestFor(
        query => query.groups ?? NONE,
        groups => ({ groups }),
      ),
    )
  }
}
