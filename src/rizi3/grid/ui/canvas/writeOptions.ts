import { isRecord } from '../../../../common/isRecord.ts'
import {
  type CellValue,
  fieldOptions,
  type GridField,
  type GridOption,
  type GridSession,
  generateObjectId,
  specOf,
  toStoredValue,
} from '../../core/index.ts'
import { isOptionColorName, nextOptionColor } from '../cells/optionColors.ts'
import type { TableView } from '../surface/tableView.ts'

interface Table {
  session: GridSession
  view: Pick<TableView, 'store' | 'actions'>
}

/**
 * Changes the options of a select field. The server keeps only the last whole list that it gets: options that others added
 * while this one was on its way are written again with it, or their cells would lose them.
 */
export async function writeOptions(
  { session, view }: Table,
  fieldId: string,
  change: (options: readonly GridOption[]) => readonly GridOption[],
): Promise<void> {
  const { store, actions } = view
  const current = () => store.getField(store.currentId(fieldId))
  const field = current()
  if (!field) return
  const before = fieldOptions(field)
  const options = change(before)
  if (options === before) return
  const known = new Set([...before, ...options].map(option => option.optionId))
  const arrived = new Map<string, GridOption>()

  async function collect() {
    const { fields = [] } = (await session.getMeta()) ?? {}
    const stored = fields.find(each => each.fieldId === store.currentId(fieldId))
    for (const option of stored ? fieldOptions(stored) : []) {
      if (!known.has(option.optionId)) arrived.set(option.optionId, option)
    }
  }
  const stop = session.store.subscribe(() => void collect())
  const { settled } = await actions.updateField(field, { colConfig: { ...field.colConfig, options } })
  void settled?.then(async () => {
    stop()
    await collect()
    const shown = current()
    const lost = shown && [...arrived.values()].filter(each => !fieldOptions(shown).some(isSame(each)))
    if (lost?.length) await writeOptions({ session, view }, fieldId, list => [...list, ...lost])
  })
}

const isSame = (option: GridOption) => (other: GridOption) => other.optionId === option.optionId

/** Gives the ids of options by their names. Those that the field lacks are made. */
async function findOrMakeOptions(
  table: Table,
  fieldId: string,
  wanted: readonly { name: string; color?: string }[],
): Promise<string[]> {
  let ids: string[] = []
  await writeOptions(table, fieldId, before => {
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

export const createOption = async (table: Table, fieldId: string, name: string) =>
  (await findOrMakeOptions(table, fieldId, [{ name }])).at(0)

/** Whether a host described options in place of naming their ids: as `{ optionId }`, or by the name of one that may be new. */
export const describesOptions = ({ uidt }: GridField, value: CellValue): boolean =>
  specOf(uidt).input === 'select' && [value].flat().some(isRecord)

/** The value with the ids of the options that it describes. Those that are new are made, all at once. */
export async function resolveOptionValues(
  table: Table,
  field: GridField,
  value: CellValue,
): Promise<CellValue> {
  const known = fieldOptions(field)
  const described = [value].flat().map(each => {
    if (typeof each === 'string') return each
    const { optionId, name, color } = isRecord(each) ? each : {}
    if (known.some(option => option.optionId === optionId)) return String(optionId)
    if (optionId !== undefined) throw new Error('unknownOptionId')
    if (typeof name !== 'string' || !name.trim()) throw new Error('malformed')
    return { name: name.trim(), ...(isOptionColorName(color) && { color }) }
  })
  const isNamed = (each: (typeof described)[number]) => typeof each !== 'string'
  const made = await findOrMakeOptions(table, field.fieldId, described.filter(isNamed))
  return toStoredValue(
    field,
    described.map(each => (isNamed(each) ? made.shift() : each)),
  )
}
