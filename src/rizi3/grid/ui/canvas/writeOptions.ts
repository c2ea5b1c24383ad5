import { fieldOptions, type GridOption, type GridSession, generateObjectId } from '../../core/index.ts'
import { nextOptionColor } from '../cells/optionColors.ts'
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

/** Adds an option and gives its id, or that of the one which has the name already. */
export async function createOption(table: Table, fieldId: string, name: string): Promise<string> {
  const optionId = generateObjectId()
  let id = optionId
  await writeOptions(table, fieldId, options => {
    const existing = options.find(option => option.name === name)
    if (existing) id = existing.optionId
    return existing ? options : [...options, { optionId, name, color: nextOptionColor(options.length) }]
  })
  return id
}
