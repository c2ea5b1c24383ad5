import {
  type CellValue,
  dayOf,
  fieldOptions,
  type GridField,
  type GridRecord,
  isDateType,
  isMomentType,
  listForm,
  sortRows,
  sortTextOf,
  specOf,
  toEpochMs,
  toStoredValue,
  type ViewGroup,
  valueToText,
} from '../../core/index.ts'

export interface RowGroup {
  /** What its rows have in common, as a text; empty for rows without a value. */
  key: string
  /** The same as a cell holds it. */
  value: CellValue
  records: readonly GridRecord[]
}

/**
 * The groups of a view's rows, in the order of the view. A row with several options stands in the group of each. `asKept`
 * gives a row as it was when somebody began to fill it in: it stays in its group meanwhile.
 */
export function groupRows(
  records: readonly GridRecord[],
  field: GridField,
  { direction, manualOrder }: ViewGroup,
  asKept = (record: GridRecord) => record,
): RowGroup[] {
  const { fieldId, uidt } = field
  const keysOf = keyReader(field)
  const byKey = new Map<string, GridRecord[]>()
  // A view without rows has one group all the same: its table stays when the first row is typed there.
  if (!records.length) byKey.set(keysOf(null)[0], [])
  for (const record of records) {
    for (const key of keysOf(asKept(record)[fieldId])) {
      const rows = byKey.get(key)
      if (rows) rows.push(record)
      else byKey.set(key, [record])
    }
  }
  const groups = [...byKey].map(([key, rows]) => ({
    key,
    cell: cellOf(field, key, rows.length ? asKept(rows[0])[fieldId] : null),
    records: rows,
  }))
  const ordered = sortRows(groups, [{ fieldId, direction }], group => group.cell, {
    uidtOf: () => uidt,
    textOf: (_fieldId, value) => sortTextOf(field, value),
  })
  if (manualOrder) {
    const placeOf = ({ key }: { key: string }) => {
      const place = manualOrder.indexOf(key)
      return place < 0 ? manualOrder.length : place
    }
    ordered.sort((a, b) => Number(!a.key) - Number(!b.key) || placeOf(a) - placeOf(b))
  }
  return ordered.map(({ key, cell, records: rows }) => {
    return { key, value: toStoredValue(field, cell), records: rows }
  })
}

/** Gives the groups that a cell belongs to. */
function keyReader(field: GridField): (value: CellValue) => readonly string[] {
  const { uidt } = field
  const { input } = specOf(uidt)
  const NONE = ['']
  if (input === 'select') {
    const known = new Set<unknown>(fieldOptions(field).map(option => option.optionId))
    return value => {
      const ids = listForm(value).filter(id => known.has(id)) as string[]
      return ids.length ? [...new Set(ids)] : NONE
    }
  }
  if (input === 'person') {
    return value => {
      const ids = listForm(value).map(String)
      return ids.length ? [...new Set(ids)] : NONE
    }
  }
  if (isDateType(uidt)) return value => [dayOf(value, uidt) ?? '']
  if (input === 'checkbox') return value => [String(value === true || value === 'true')]
  return value => [valueToText(value, field)]
}

/** A cell that holds just what the group has in common. */
function cellOf(field: GridField, key: string, first: CellValue): CellValue {
  if (!key) return null
  const { input } = specOf(field.uidt)
  if (input === 'select' || input === 'person') return key
  if (input === 'checkbox') return key === 'true'
  if (!isDateType(field.uidt)) return first
  return isMomentType(field.uidt) ? new Date(`${key}T00:00`).getTime() : toEpochMs(key)
}
