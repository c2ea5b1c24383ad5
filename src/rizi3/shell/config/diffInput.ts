import { isRecord } from '../../../common/isRecord.ts'
/** Two versions of a memo that the native app wants compared. */
export interface DiffInput {
  localId: string
  prevSnapshot: DiffVersion
  snapshot: DiffVersion
}

interface DiffVersion {
  snapshotBase64: string
  version: number
}

type DiffValidation =
  | { valid: true; error: null; data: DiffInput }
  | { valid: false; error: { code: 'INVALID_JSON' | 'MISSING_FIELD'; field?: string }; data: null }

const isText = (value: unknown) => typeof value === 'string' && value !== ''
const isNumber = (value: unknown) => typeof value === 'number'

/** Every field that must be there, in the order of the checks. */
const REQUIRED: readonly [path: string, isGood: (value: unknown) => boolean][] = [
  ['localId', isText],
  ['prevSnapshot', isRecord],
  ['prevSnapshot.snapshotBase64', isText],
  ['prevSnapshot.version', isNumber],
  ['snapshot', isRecord],
  ['snapshot.snapshotBase64', isText],
  ['snapshot.version', isNumber],
]

/** Checks what the native app sent, and names the first field that is missing or of a wrong kind. */
export function validateDiffInput(payload: unknown): DiffValidation {
  if (!isRecord(payload)) return { valid: false, error: { code: 'INVALID_JSON' }, data: null }
  const missing = REQUIRED.find(([path, isGood]) => !isGood(valueAt(payload, path)))
  if (missing) return { valid: false, error: { code: 'MISSING_FIELD', field: missing[0] }, data: null }

  const { localId, prevSnapshot, snapshot } = payload as unknown as DiffInput
  const data = { localId, prevSnapshot: onlyVersion(prevSnapshot), snapshot: onlyVersion(snapshot) }
  return { valid: true, error: null, data }
}

function valueAt(payload: unknown, path: string): unknown {
  return path.split('.').reduce((value, field) => (value as Record<string, unknown>)[field], payload)
}

function onlyVersion({ snapshotBase64, version }: DiffVersion): DiffVersion {
  return { snapshotBase64, version }
}
