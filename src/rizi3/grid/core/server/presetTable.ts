import type { GridField } from '../model/field.ts'
import type { GridRow } from '../model/row.ts'
import { demoFields, demoRows } from './demoTable.ts'

const MOST_ROWS = 20_000
const TABLE = 'escape_tbl'
const fieldIdOf = (place: number | string) => `escape_fld_${place}`

interface PresetTable {
  tableId: string
  fields: readonly GridField[]
  rows: readonly GridRow[]
}

/** The demo that `?preset=` in the page's address puts in place of every table; a number asks for so many rows. */
export function presetFromAddress(): PresetTable | undefined {
  const wanted = new URLSearchParams(globalThis.location?.search).get('preset')
  if (!wanted || wanted === '0' || wanted === 'false') return undefined
  const count = Number(wanted)
  return buildPresetFromSeed(Number.isFinite(count) && count > 1 ? Math.min(count, MOST_ROWS) : 0)
}

/** The demo's fields, and its rows over and over until there are enough. */
export function buildPresetFromSeed(rowCount = 0): PresetTable {
  const fields = demoFields.map(({ colConfig, ...field }, place) => {
    const formula = colConfig?.formula?.replace(/\{@(\d+)\}/g, (_whole, index) => `{${fieldIdOf(index)}}`)
    return {
      fieldId: fieldIdOf(place),
      tableId: TABLE,
      ...field,
      ...(place === 0 && { isPrimary: true }),
      ...(colConfig && { colConfig: { ...colConfig, ...(formula && { formula }) } }),
    }
  })
  const rows = Array.from({ length: Math.floor(rowCount) || demoRows.length }, (_, place) => {
    const cells = demoRows[place % demoRows.length].map((value, field) => [fieldIdOf(field), value] as const)
    const data = Object.fromEntries(cells.filter(([, value]) => value !== '' && value != null))
    return { rowId: `escape_row_${place}`, rev: 1, data }
  })
  return { tableId: TABLE, fields, rows }
}
