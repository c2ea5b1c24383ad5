import { isFrozenElsewhere, ledgerKey } from '../flush/dispatchLedger.ts'
import type { GridField, GridOption } from '../model/field.ts'
import { fieldOptions } from '../model/fieldTypes.ts'
import type { JournalEntry } from '../model/journalEntry.ts'
import type { GridRequest, RequestOf } from '../model/request.ts'
import type { TableContents } from '../storage/persistence.ts'

type OptionsRequest = RequestOf<'field/update' | 'field/convert'>
type OptionsWrite = JournalEntry & { readonly request: OptionsRequest }
type Options = readonly GridOption[]

/** Options of a column that have to be written again, because a write without somebody else's may have left. */
export interface OptionsToWrite {
  fieldId: string
  options: Options
}

/** So long after our own write somebody else's list may lack our options because it had left without them. */
const OVERLAP_MS = 60_000

/**
 * A list of options is written as a whole, so two people's new ones would replace each other. What the server's list gained
 * or lost happens to our unsent lists, too, and options that we have just added come back when others write a list that was
 * made without them.
 */
export function createOptionsMerge(now: () => number) {
  /** When a list that added an option last waited in the queue, by the ids of column and option. */
  const added = new Map<string, Map<string, number>>()

  function noteAdded(writes: readonly OptionsWrite[], fieldsBefore: readonly GridField[]) {
    for (const write of writes) {
      const { fieldId } = write.request.body
      const known = added.get(fieldId)
      const before = fieldsBefore.find(field => field.fieldId === fieldId)
      const isNew = ({ optionId }: GridOption) =>
        known?.has(optionId) || !before || !findOption(fieldOptions(before), optionId)
      added.set(
        fieldId,
        new Map(
          optionsOf(write)
            .filter(isNew)
            .map(({ optionId }) => [optionId, now()]),
        ),
      )
    }
  }

  /** Our options that the server's list lost to one that was made without them. To remove them changes nothing else. */
  function overwritten(fieldId: string, before: Options, current: Options): Options {
    const lost = before.filter(({ optionId }) => !findOption(current, optionId))
    const left = before.filter(option => !lost.includes(option))
    if (!lost.length || isSame(left, current)) return []
    return lost.filter(({ optionId }) => (added.get(fieldId)?.get(optionId) ?? 0) > now() - OVERLAP_MS)
  }

  return (
    { meta, commands, ops: opsBefore }: Pick<TableContents, 'meta' | 'commands' | 'ops'>,
    ops: readonly JournalEntry[],
    fieldsNow: readonly GridField[],
  ): { ops: readonly JournalEntry[]; toWrite: OptionsToWrite[] } => {
    const toWrite: OptionsToWrite[] = []
    const fieldsBefore = meta?.fields ?? []
    const writesBefore = opsBefore.filter(writesOptions)
    noteAdded(writesBefore, fieldsBefore)
    if (!added.size || fieldsBefore === fieldsNow) return { ops, toWrite }
    let merged = ops
    for (const field of fieldsBefore) {
      const { fieldId } = field
      const fieldNow = fieldsNow.find(each => each.fieldId === fieldId)
      const [before, current] = [field, fieldNow].map(each => (each ? fieldOptions(each) : []))
      if (!fieldNow || !added.has(fieldId) || isSame(before, current)) continue
      const isOfField = ({ request }: OptionsWrite) => request.body.fieldId === fieldId
      const lost = overwritten(fieldId, before, current)
      const whole = [...current, ...lost]
      const last = merged.filter(writesOptions).findLast(isOfField)
      if (!last) {
        if (lost.length) toWrite.push({ fieldId, options: whole })
        continue
      }
      const ours = optionsOf(last)
      const earlier = writesBefore.filter(write => write.opId !== last.opId && isOfField(write))
      const options = withChanges(ours, before, whole, earlier.map(optionsOf))
      if (isSame(options, ours)) continue
      const mayHaveLeft =
        last.attempts > 0 ||
        commands.has(ledgerKey('data', last.opId)) ||
        isFrozenElsewhere(commands, last.opId, new Set([last.opId]))
      if (mayHaveLeft) toWrite.push({ fieldId, options })
      else merged = merged.map(entry => (entry === last ? withOptions(last, options) : entry))
    }
    return { ops: merged, toWrite }
  }
}

/** Whether a request replaces a column's whole list of options. */
export function sendsOptions(request: GridRequest): request is OptionsRequest {
  const { kind, body } = request
  return (kind === 'field/update' || kind === 'field/convert') && Array.isArray(body.colConfig?.options)
}

function writesOptions(entry: JournalEntry): entry is OptionsWrite {
  return entry.status !== 'blocked' && sendsOptions(entry.request)
}

const optionsOf = ({ request }: OptionsWrite) => request.body.colConfig!.options as Options

const findOption = (list: Options, id: string) => list.find(option => option.optionId === id)

const isSame = (a: unknown, b: unknown) => JSON.stringify(a) === JSON.stringify(b)

/**
 * Our options after the same changes that led from one list to another. What our own earlier lists lack may have gone with
 * them: nobody removed it.
 */
function withChanges(ours: Options, before: Options, now: Options, earlier: readonly Options[]): Options {
  const kept = ours.flatMap(option => {
    const [old, theirs] = [findOption(before, option.optionId), findOption(now, option.optionId)]
    if (!old || !isSame(option, old)) return option
    const isOverwritten = earlier.some(list => !findOption(list, option.optionId))
    return theirs ?? (isOverwritten ? option : [])
  })
  const added = now.filter(({ optionId }) => !findOption(before, optionId) && !findOption(ours, optionId))
  return [...kept, ...added]
}

function withOptions(entry: OptionsWrite, options: Options): JournalEntry {
  const { request, patch } = entry
  const colConfig = { ...request.body.colConfig, options }
  const changed = { ...request, body: { ...request.body, colConfig } } as OptionsRequest
  const field = patch && 'field' in patch ? patch.field : undefined
  return {
    ...entry,
    request: changed,
    ...(field && { patch: { ...patch, field: { ...field, colConfig } } as typeof patch }),
  }
}
