import { isFrozenElsewhere, ledgerKey } from '../flush/dispatchLedger.ts'
import type { GridField, GridOption } from '../model/field.ts'
import { fieldOptions } from '../model/fieldTypes.ts'
import type { JournalEntry } from '../model/journalEntry.ts'
import type { RequestOf } from '../model/request.ts'
import type { TableContents } from '../storage/persistence.ts'

type FieldUpdate = JournalEntry & { readonly request: RequestOf<'field/update'> }

/** Options of a column that have to be written again, because a write without somebody else's may have left. */
export interface OptionsToWrite {
  fieldId: string
  options: readonly GridOption[]
}

/**
 * A list of options is written as a whole, so two people's new ones would replace each other. What the server's list gained
 * or lost happens to our unsent lists, too.
 */
export function mergeOptions(
  { meta, commands, ops: opsBefore }: Pick<TableContents, 'meta' | 'commands' | 'ops'>,
  ops: readonly JournalEntry[],
  fieldsNow: readonly GridField[],
): { ops: readonly JournalEntry[]; toWrite: OptionsToWrite[] } {
  const toWrite: OptionsToWrite[] = []
  if (!ops.some(writesOptions)) return { ops, toWrite }
  let merged = ops
  for (const before of meta?.fields ?? []) {
    const now = fieldsNow.find(field => field.fieldId === before.fieldId)
    const own = merged.filter(writesOptions).filter(entry => entry.request.body.fieldId === before.fieldId)
    const last = own.at(-1)
    if (!now || !last || JSON.stringify(fieldOptions(now)) === JSON.stringify(fieldOptions(before))) continue
    const ours = optionsOf(last)
    const earlier = opsBefore
      .filter(writesOptions)
      .filter(({ opId, request }) => opId !== last.opId && request.body.fieldId === before.fieldId)
    const options = withChanges(ours, fieldOptions(before), fieldOptions(now), earlier.map(optionsOf))
    if (JSON.stringify(options) === JSON.stringify(ours)) continue
    const mayHaveLeft =
      last.attempts > 0 ||
      commands.has(ledgerKey('data', last.opId)) ||
      isFrozenElsewhere(commands, last.opId, new Set([last.opId]))
    if (mayHaveLeft) toWrite.push({ fieldId: before.fieldId, options })
    else merged = merged.map(entry => (entry === last ? withOptions(last, options) : entry))
  }
  return { ops: merged, toWrite }
}

function writesOptions(entry: JournalEntry): entry is FieldUpdate {
  const { kind, body } = entry.request
  return kind === 'field/update' && entry.status !== 'blocked' && Array.isArray(body.colConfig?.options)
}

const optionsOf = ({ request }: FieldUpdate) => request.body.colConfig!.options as readonly GridOption[]

/**
 * Our options after the same changes that led from one list to another. What our own earlier lists lack may have gone with
 * them: nobody removed it.
 */
function withChanges(
  ours: readonly GridOption[],
  before: readonly GridOption[],
  now: readonly GridOption[],
  earlier: readonly (readonly GridOption[])[],
): GridOption[] {
  const find = (list: readonly GridOption[], id: string) => list.find(option => option.optionId === id)
  const isSame = (a: GridOption | undefined, b: GridOption | undefined) =>
    JSON.stringify(a) === JSON.stringify(b)
  const kept = ours.flatMap(option => {
    const [old, theirs] = [find(before, option.optionId), find(now, option.optionId)]
    if (!old || !isSame(option, old)) return option
    const isOverwritten = earlier.some(list => !find(list, option.optionId))
    return theirs ?? (isOverwritten ? option : [])
  })
  const added = now.filter(({ optionId }) => !find(before, optionId) && !find(ours, optionId))
  return [...kept, ...added]
}

function withOptions(entry: FieldUpdate, options: readonly GridOption[]): JournalEntry {
  const { request, patch } = entry
  const body = { ...request.body, colConfig: { ...request.body.colConfig, options } }
  const field = patch?.kind === 'replaceFieldId' ? patch.field : undefined
  return {
    ...entry,
    request: { ...request, body },
    ...(field && { patch: { ...patch!, field: { ...field, colConfig: body.colConfig } } as typeof patch }),
  }
}
