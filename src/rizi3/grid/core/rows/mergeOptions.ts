import { isEqualJson } from '../../../../common/isEqualJson.ts'
import { isFrozenElsewhere, ledgerKey } from '../flush/dispatchLedger.ts'
import type { GridField, GridOption } from '../model/field.ts'
import { fieldOptions } from '../model/fieldTypes.ts'
import type { JournalEntry } from '../model/journalEntry.ts'
import type { RequestOf } from '../model/request.ts'
import type { TableContents } from '../storage/persistence.ts'

type OptionsRequest = RequestOf<'field/update' | 'field/convert'>
type OptionsWrite = JournalEntry & { readonly request: OptionsRequest }
type Options = readonly GridOption[]

/** Options of a column that have to be written again, because a write without somebody else's may have left. */
export interface OptionsToWrite {
  fieldId: string
  options: Options
}

/** So long after our own write somebody else's list may lack our changes because it had left without them. */
const OVERLAP_MS = 60_000

/** Nobody sees a new option and removes it sooner than this. */
const GLANCE_MS = 5_000

/** An option that we have just added or changed. */
interface OwnOption {
  /** What it was before; nothing for a new one. */
  was?: GridOption
  /** When a list with it last waited in the queue. */
  at: number
}

/**
 * A list of options is written as a whole, so the changes of two people would replace each other. What the server's list
 * gained or lost happens to our unsent lists, too, and what we have just added or changed comes back when others write a list
 * that was made without it.
 */
export function createOptionsMerge(now: () => number) {
  /** By the ids of column and option. */
  const own = new Map<string, Map<string, OwnOption>>()

  function noteOwn(writes: readonly OptionsWrite[], fieldsBefore: readonly GridField[]) {
    for (const write of writes) {
      const { fieldId } = write.request.body
      const known = own.get(fieldId)
      const field = fieldsBefore.find(each => each.fieldId === fieldId)
      const before = field ? fieldOptions(field) : []
      const changed = optionsOf(write).flatMap((option): [string, OwnOption][] => {
        const was = findOption(before, option.optionId)
        const { optionId } = option
        if (!isEqualJson(was, option)) return [[optionId, { was, at: now() }]]
        return known?.has(optionId) ? [[optionId, { ...known.get(optionId), at: now() }]] : []
      })
      own.set(fieldId, new Map(changed))
    }
  }

  /**
   * Our options that the server's list lost to one that was made without them. Where nothing else has changed, somebody took
   * them back on purpose, unless a new one went too soon.
   */
  function overwritten(fieldId: string, before: Options, current: Options): Options {
    const recent = (id: string, time = OVERLAP_MS) => {
      const option = own.get(fieldId)?.get(id)
      return option && option.at > now() - time ? option : undefined
    }
    const isLost = (option: GridOption) => {
      const [ours, theirs] = [recent(option.optionId), findOption(current, option.optionId)]
      return ours && (!theirs || (!isEqualJson(theirs, option) && isEqualJson(theirs, ours.was)))
    }
    const lost = before.filter(isLost)
    const left = before.flatMap(option =>
      lost.includes(option) ? (findOption(current, option.optionId) ?? []) : option,
    )
    if (!isEqualJson(left, current)) return lost
    return lost.filter(({ optionId }) => !findOption(current, optionId) && recent(optionId, GLANCE_MS))
  }

  return (
    { meta, commands, ops: opsBefore }: Pick<TableContents, 'meta' | 'commands' | 'ops'>,
    ops: readonly JournalEntry[],
    fieldsNow: readonly GridField[],
  ): { ops: readonly JournalEntry[]; toWrite: OptionsToWrite[] } => {
    const toWrite: OptionsToWrite[] = []
    const fieldsBefore = meta?.fields ?? []
    const writesBefore = opsBefore.filter(writesOptions)
    noteOwn(writesBefore, fieldsBefore)
    if (!own.size || fieldsBefore === fieldsNow) return { ops, toWrite }
    let merged = ops
    for (const field of fieldsBefore) {
      const { fieldId } = field
      const fieldNow = fieldsNow.find(each => each.fieldId === fieldId)
      const [before, current] = [field, fieldNow].map(each => (each ? fieldOptions(each) : []))
      // A column that became another type lost its whole list: nobody has removed an option.
      if (!fieldNow?.colConfig?.options || !own.has(fieldId) || isEqualJson(before, current)) continue
      const isOfField = ({ request }: OptionsWrite) => request.body.fieldId === fieldId
      const lost = overwritten(fieldId, before, current)
      const whole = withOptionsOf(current, lost)
      const last = merged.filter(writesOptions).findLast(isOfField)
      if (!last) {
        if (lost.length) toWrite.push({ fieldId, options: whole })
        continue
      }
      const ours = optionsOf(last)
      const earlier = writesBefore.filter(write => write.opId !== last.opId && isOfField(write))
      const options = withChanges(ours, before, whole, earlier.map(optionsOf))
      if (isEqualJson(options, ours)) continue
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

/** Whether a write that waits replaces a column's whole list of options. */
export function writesOptions(entry: JournalEntry): entry is OptionsWrite {
  const { kind, body } = entry.request
  const isOfColumn = kind === 'field/update' || kind === 'field/convert'
  return entry.status !== 'blocked' && isOfColumn && Array.isArray(body.colConfig?.options)
}

const optionsOf = ({ request }: OptionsWrite) => request.body.colConfig!.options as Options

const findOption = (list: Options, id: string) => list.find(option => option.optionId === id)

/** The list with these options in their places, or at its end. */
function withOptionsOf(list: Options, options: Options): Options {
  const isNew = ({ optionId }: GridOption) => !findOption(list, optionId)
  return [...list.map(each => findOption(options, each.optionId) ?? each), ...options.filter(isNew)]
}

/**
 * Our options after the same changes that led from one list to another. What our own earlier lists changed is no news: we
 * have taken it back since.
 */
function withChanges(ours: Options, before: Options, now: Options, earlier: readonly Options[]): Options {
  const kept = ours.flatMap(option => {
    const [old, theirs] = [findOption(before, option.optionId), findOption(now, option.optionId)]
    if (!old || !isEqualJson(option, old)) return option
    const isOwnChange = earlier.some(list => isEqualJson(findOption(list, option.optionId), theirs))
    return isOwnChange ? option : (theirs ?? [])
  })
  const known = [before, ours, ...earlier]
  return [...kept, ...now.filter(({ optionId }) => !known.some(list => findOption(list, optionId)))]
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
