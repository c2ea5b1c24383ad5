import { CODE, isTerminalCode } from '../model/contract.ts'
import type { GridRequest } from '../model/request.ts'
import type { DispatchUnit } from './compactForFlush.ts'
import type { ServerAnswer } from './dispatchLedger.ts'

/** What became of one request. */
export type UnitOutcome = { unit: DispatchUnit } & (
  | {
      kind: 'ok'
      data: unknown
      /** Nothing had to be sent. */
      skipped?: boolean
      /** The answer may be that of an earlier attempt, and others may have changed the table since. */
      isRepeated?: boolean
    }
  /** The server has the write, but its answer doesn't say what came of it. */
  | { kind: 'ok-needs-resync'; reason: string; data: unknown }
  /** Refused for good. */
  | { kind: 'terminal'; code?: number; error: string }
  /** May succeed later. */
  | {
      kind: 'transient'
      error: string
      /** The server said that it didn't apply the write. */
      rolledBack?: boolean
      /** There was no answer at all. */
      unreachable?: boolean
    }
)

/** Reads the server's answer to a request. A repeated one may have done its work long ago. */
export function outcomeOf(
  unit: DispatchUnit,
  { code, data, msg, rolledBack }: ServerAnswer & { rolledBack?: boolean },
  isRepeated: boolean,
): UnitOutcome {
  const { kind } = unit.request
  const error = msg || `code=${code}`
  if (code === CODE.ok) {
    const reason = missingIn(unit.request, data, isRepeated)
    return reason
      ? { kind: 'ok-needs-resync', unit, reason, data }
      : { kind: 'ok', unit, data, ...(isRepeated && { isRepeated }) }
  }
  if (kind === 'field/delete' && code === CODE.notFound) return { kind: 'ok', unit, data: null }
  if (kind === 'view/config' && isWriteConflict(msg)) return { kind: 'transient', unit, error }
  if (kind === 'field/convert' || kind === 'field/restore') {
    // Their values are those of this moment; sent again later they could undo what happened since.
    return { kind: 'terminal', unit, code, error }
  }
  if (isTerminalCode(code)) return { kind: 'terminal', unit, code, error }
  return { kind: 'transient', unit, error, ...(rolledBack && kind === 'row/update-cells' && { rolledBack }) }
}

/** Answers to repeated requests may say no more than that they succeeded. */
function missingIn(request: GridRequest, data: unknown, isRepeated: boolean): string | null {
  if (request.kind === 'row/create' && !(data as { rowId?: unknown } | null)?.rowId) {
    return 'row/create 返回没有 rowId（幂等重放命中）'
  }
  if (
    request.kind === 'row/update-cells' &&
    request.body.changes.length &&
    !(data as unknown[] | null)?.length
  ) {
    return 'row/update-cells 一行都没写（列可能已不存在）'
  }
  if (request.kind === 'row/delete' && (isRepeated || Array.isArray(data))) {
    const deleted = Array.isArray(data) ? (data as { rowId?: unknown }[]).map(receipt => receipt.rowId) : []
    // Somebody else deleted it before us, and it may be back by now.
    if (!request.body.rowIds.every(rowId => deleted.includes(rowId))) return 'row/delete 返回里缺少行'
  }
  if (request.kind === 'row/reorder' && !(data as { sortKey?: unknown } | null)?.sortKey) {
    return 'row/reorder 返回没有 sortKey（幂等重放命中）'
  }
  if (request.kind === 'field/create' && !(data as { fieldId?: unknown } | null)?.fieldId) {
    return 'field/create 返回没有 fieldId（幂等重放命中）'
  }
  return null
}

function isWriteConflict(message: string | undefined): boolean {
  return /transaction.*conflict|writeconflict|retry later|事务.*冲突/is.test(message ?? '')
}
