/*
 * Decides at run time whether an unknown value is a well-formed view intent. The kind selects the
 * expected members from `MEMBERS`, and `isValid` holds the check for each member, so a new kind or
 * member has to be entered there too. Members that aren't expected are refused just like missing
 * ones, down to the single column change. What is inside filters, sorts, groups and the column
 * order isn't looked at.
 */
import { isRecord } from '../../../../common/isRecord.ts'
import type { ViewIntent, ViewTarget } from '../model/viewIntent.ts'
import { ViewDraftError } from './viewErrors.ts'

const LONGEST_NAME = 200

/**
 * `satisfies` makes the compiler demand an entry for each kind, while the wider type allows a
 * lookup by any string.
 */
const MEMBERS: Readonly<Record<string, readonly string[]>> = {
  create: ['name'],
  duplicate: ['source', 'name'],
  rename: ['target', 'name'],
  delete: ['target'],
  saveConfig: ['target', 'changes'],
  reorder: ['targets'],
} satisfies Record<ViewIntent['kind'], readonly string[]>

/** Throws unless the value is a whole intent with nothing beside. It may come from the host. */
export function validateViewIntent(intent: unknown): asserts intent is ViewIntent {
  if (!isViewIntent(intent)) throw new ViewDraftError('INVALID_INTENT')
}

function isViewIntent(intent: unknown): boolean {
  // An own-property check, so that a kind like `toString` isn't found on the prototype.
  if (!isRecord(intent) || typeof intent.kind !== 'string' || !Object.hasOwn(MEMBERS, intent.kind))
    return false
  const { kind, ...members } = intent
  const expected = MEMBERS[kind as string]
  return (
    hasOnly(members, expected) &&
    expected.every(member => member in members && isValid[member](members[member]))
  )
}

const isValid: Readonly<Record<string, (value: unknown) => boolean>> = {
  name: isViewName,
  target: isViewTarget,
  source: isViewTarget,
  // An empty list is refused, and one bad target spoils the whole list.
  targets: value => Array.isArray(value) && value.length > 0 && value.every(isViewTarget),
  changes: isConfigChange,
}

export function isViewName(value: unknown): value is string {
  // The length counts after trimming: 200 letters with spaces around them pass, 201 letters don't.
  return typeof value === 'string' && value.trim() !== '' && value.trim().length <= LONGEST_NAME
}

/** A target names one view, by one id. */
export function isViewTarget(value: unknown): value is ViewTarget {
  if (!isRecord(value)) return false
  // Members set to undefined don't count: `{ viewId: 'v', draftId: undefined }` passes, but two
  // ids don't.
  const named = Object.entries(value).filter(([, id]) => id !== undefined)
  return (
    named.length === 1 &&
    ['viewId', 'draftId'].includes(named[0][0]) &&
    typeof named[0][1] === 'string' &&
    named[0][1] !== ''
  )
}

function isConfigChange(value: unknown): boolean {
  if (!isRecord(value) || !hasOnly(value, ['query', 'columns', 'columnOrder'])) return false
  const { query, columns, columnOrder } = value
  if (query !== undefined && !isQueryChange(query)) return false
  if (columns !== undefined && !isColumnsChange(columns)) return false
  if (columnOrder !== undefined && !Array.isArray(columnOrder)) return false
  // An empty query is allowed but changes nothing, so `{ query: {} }` on its own is no change.
  const hasQuery = isRecord(query) && Object.keys(query).length > 0
  return hasQuery || columns !== undefined || columnOrder !== undefined
}

function isQueryChange(query: unknown): boolean {
  if (!isRecord(query) || !hasOnly(query, ['filter', 'sorts', 'groups'])) return false
  return [query.sorts, query.groups].every(list => list === undefined || Array.isArray(list))
}

function isColumnsChange(columns: unknown): boolean {
  if (!Array.isArray(columns) || !columns.length || !columns.every(isColumnChange)) return false
  // One entry per field: two for `a` give a set of size 1 against a length of 2.
  return new Set(columns.map(column => column.fieldId)).size === columns.length
}

function isColumnChange(column: unknown): boolean {
  if (!isRecord(column) || !hasOnly(column, ['fieldId', 'width', 'show'])) return false
  const { fieldId, width, show } = column
  // A column change has to set the width or the visibility; a field id alone says nothing.
  if (typeof fieldId !== 'string' || !fieldId || (width === undefined && show === undefined)) return false
  // NaN, infinity, zero and negative widths are refused.
  const isWidth = width === undefined || (typeof width === 'number' && Number.isFinite(width) && width > 0)
  return isWidth && (show === undefined || typeof show === 'boolean')
}

function hasOnly(record: Readonly<Record<string, unknown>>, members: readonly string[]): boolean {
  return Object.keys(record).every(key => members.includes(key))
}
