import { isSameList } from '../../../../common/isSameList.ts'
import { type Cells, findRow, type GridRecord, type GridSnapshot, isReadonlyField } from '../../core/index.ts'
import type { TableView } from '../surface/tableView.ts'
import { groupRows, type RowGroup } from './groupRows.ts'

/** The field that groups a view's rows; undefined when they aren't grouped. */
export function groupingField({ store }: TableView) {
  const [group] = store.getViewConfig()?.groups ?? []
  const { fields, allFields = fields } = store.snapshot()
  return group && allFields.find(field => field.fieldId === group.fieldId)
}

/** A view's rows in groups, each group as a view of its own. A group that stays as it is keeps its list. */
export function createRowGroups(view: TableView) {
  const { store } = view
  const views = new Map<string, TableView>()
  let source: GridSnapshot | null = null
  let by: unknown
  let groups: readonly RowGroup[] = []
  let kept: readonly GridRecord[] = []

  function read(): readonly RowGroup[] {
    const next = store.snapshot()
    const [group] = store.getViewConfig()?.groups ?? []
    if (source === next && by === group) return groups
    const isSame =
      source?.records === next.records &&
      source.fields === next.fields &&
      by === group &&
      kept === store.kept()
    source = next
    by = group
    kept = store.kept()
    if (isSame) return groups
    const field = groupingField(view)
    const before = new Map(groups.map(each => [each.key, each.records]))
    const asKept = new Map(kept.map(record => [store.currentId(record.rowId), record]))
    groups = field
      ? groupRows(next.records, field, group, record => asKept.get(record.rowId) ?? record).map(each => {
          const records = before.get(each.key)
          return records && isSameList(records, each.records) ? { ...each, records } : each
        })
      : []
    return groups
  }

  function makeView({ key, value }: RowGroup): TableView {
    const field = groupingField(view)
    const groupValue: Cells = field ? { [field.fieldId]: value } : {}
    let wrapped: GridSnapshot | null = null
    let current: GridSnapshot | null = null
    const rows = {
      ...store,
      snapshot(): GridSnapshot {
        const records = read().find(group => group.key === key)?.records ?? []
        const next = store.snapshot()
        if (current && wrapped === next) return current
        wrapped = next
        current = Object.defineProperties({} as GridSnapshot, {
          ...Object.getOwnPropertyDescriptors(next),
          records: { value: records, enumerable: true },
        })
        return current
      },
      /** A row that is added in this group stays there, too, also when it gets another value, from the server or by typing. */
      keepShown(rowIds: readonly string[]) {
        const { records } = rows.snapshot()
        const isAdded = rowIds.some(rowId => findRow(records, rowId) < 0)
        store.keepShown(rowIds, isAdded ? groupValue : {})
      },
    }
    const isGiven = field && !isReadonlyField(field) && value !== null
    return view.withRows(rows, isGiven ? groupValue : {})
  }

  return {
    read,
    viewOf(group: RowGroup): TableView {
      const known = views.get(group.key) ?? makeView(group)
      views.set(group.key, known)
      return known
    },
  }
}
