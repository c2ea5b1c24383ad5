import { isRecord } from '../../../../common/isRecord.ts'
import {
  type CellValue,
  fieldOptions,
  type GridField,
  type GridOption,
  generateObjectId,
  specOf,
  toStoredValue,
} from '../../core/index.ts'
import { isOptionColorName, nextOptionColor } from '../cells/optionColors.ts'
import type { TableView } from '../surface/tableView.ts'

type View = Pick<TableView, 'store' | 'actions'>

/** Changes the options of a select field, as they are now. */
export async function writeOptions(
  { store, actions }: View,
  fieldId: string,
  change: (options: readonly GridOption[]) => readonly GridOption[],
): Promise<void> {
  const field = store.getField(store.currentId(fieldId))
  if (!field) return
  const before = fieldOptions(field)
  const options = change(before)
  if (options !== before) await actions.updateField(field, { colConfig: { ...field.colConfig, options } })
}

/** Gives the ids of options by their names. Those that the field lacks are made, and stay when the cell is undone. */
async function findOrMakeOptions(
  { store, actions }: View,
  fieldId: string,
  wanted: readonly { name: string; color?: string }[],
): Promise<string[]> {
  let ids: string[] = []
  await writeOptions({ store, actions: actions.unrecorded }, fieldId, before => {
    const options = [...before]
    ids = wanted.map(({ name, color = nextOptionColor(options.length) }) => {
      const known = options.find(option => option.name === name)
      if (known) return known.optionId
      const optionId = generateObjectId()
      options.push({ optionId, name, color })
      return optionId
    })
    return options.length > before.length ? options : before
  })
  return ids
}

/** Gives a new option's id as soon as it shows: the next keys don't wait for the storage. */
export async function createOption(view: View, fieldId: string, name: string): Promise<string | undefined> {
  // Whoever stores it tells of failures.
  findOrMakeOptions(view, fieldId, [{ name }]).catch(() => {})
  const field = view.store.getField(view.store.currentId(fieldId))
  return field && fieldOptions(field).find(option => option.name === name)?.optionId
}

/** Whether a host described options in place of naming their ids: as `{ optionId }`, or by the name of one that may be new. */
export const describesOptions = ({ uidt }: GridField, value: CellValue): boolean =>
  specOf(uidt).input === 'select' && [value].flat().some(isRecord)

/** The value with the ids of the options that it describes. Those that are new are made, all at once. */
export async function resolveOptionValues(
  view: View,
  field: GridField,
  value: CellValue,
): Promise<CellValue> {
  const known = fieldOptions(field)
  const described = [value].flat().map(each => {
    if (typeof each === 'string') return each
    const { optionId, name, color } = isRecord(each) ? each : {}
    if (known.some(option => option.optionId === optionId)) return String(optionId)
    if (optionId) throw new Error('unknownOptionId')
    if (typeof name !== 'string' || !name.trim()) throw new Error('malformed')
    return { name: name.trim(), ...(isOptionColorName(color) && { color }) }
  })
  const isNamed = (each: (typeof described)[number]) => typeof each !== 'string'
  const made = await findOrMakeOptions(view, field.fieldId, described.filter(isNamed))
  return toStoredValue(
    field,
    described.map(each => (isNamed(each) ? made.shift() : each)),
  )
}
