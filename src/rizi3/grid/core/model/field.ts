/** A column of a table, as the server, the cache and the store hold it. */
export interface GridField {
  /** The server's id; a field made offline carries an id minted here until the server has confirmed it. */
  fieldId: string
  tableId: string
  name: string
  /** The field type, a key of `FIELD_TYPE_SPECS`; a newer server may send types that this build doesn't know. */
  uidt: string
  /** The primary field names its row: it is pinned first and can't be deleted. */
  isPrimary?: boolean
  required?: boolean
  groupable?: boolean
  colConfig?: FieldConfig
}

/** What a field's type lets people set; each type reads its own members. */
export interface FieldConfig {
  options?: readonly GridOption[]
  multiple?: boolean
  timeFormat?: '24h' | '12h'
  dateFormat?: DateFormat
  formula?: string
  [key: string]: unknown
}

/** One choice of a select field. */
export interface GridOption {
  optionId: string
  name: string
  /** A colour name of the option palette, or "#" and six hex digits. */
  color: string
  fontColor?: string
}

export const DATE_FORMATS = ['YYYY-MM-DD', 'MM/DD/YYYY', 'DD/MM/YYYY'] as const
export type DateFormat = (typeof DATE_FORMATS)[number]
