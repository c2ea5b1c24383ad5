import { isRecord } from '../../../common/isRecord.ts'
import { randomId } from '../../../common/randomId.ts'
import { hostBus } from '../../shell/bus/hostBus.ts'
import type { HostAnswer, RecoveryQuestions, RecoveryRequest } from '../core/recovery/recoverySource.ts'
import { OFFLINE_SYNC_PROTOCOL } from './offlineScope.ts'

/** The questions about who brings a table's writes to the server, and about taking them over. */
const GRID_RECOVERY_EVENTS = {
  state: 'editor.grid.recovery.state',
  handoff: 'editor.grid.recovery.handoff',
} as const satisfies Record<RecoveryRequest, string>

/** The answer repeats both. */
interface AnswerMarks {
  requestId: string
  offlineSyncProtocol: 1
}

declare module '../../shell/bus/hostEvents.ts' {
  interface Asked {
    'editor.grid.recovery.state': {
      question: RecoveryQuestions['state'] & AnswerMarks
      reply: HostAnswer & AnswerMarks
    }
    'editor.grid.recovery.handoff': {
      question: RecoveryQuestions['handoff'] & AnswerMarks
      reply: HostAnswer & AnswerMarks
    }
  }
}

const TIMEOUT_MS = 1100
const UNKNOWN: HostAnswer = { state: 'unknown' }
const STATES: readonly unknown[] = ['source-owned', 'host-owned', 'settled', 'rejected']

/** Asks the host about a table's writes. An answer that is late, or to another question, says nothing. */
export async function requestHostRecovery(
  request: RecoveryRequest,
  payload: RecoveryQuestions[RecoveryRequest],
): Promise<HostAnswer> {
  const marks: AnswerMarks = { requestId: randomId(), offlineSyncProtocol: OFFLINE_SYNC_PROTOCOL }
  let timer: ReturnType<typeof setTimeout> | undefined
  const late = new Promise<undefined>(resolve => {
    timer = setTimeout(() => resolve(undefined), TIMEOUT_MS)
  })
  try {
    const question = { ...payload, ...marks } as RecoveryQuestions['handoff'] & AnswerMarks
    const asked = hostBus.emitAsync(GRID_RECOVERY_EVENTS[request], question)
    const reply = await Promise.race([asked, late])
    const isAnswer =
      isRecord(reply) &&
      reply.requestId === marks.requestId &&
      reply.offlineSyncProtocol === marks.offlineSyncProtocol &&
      STATES.includes(reply.state)
    return isAnswer ? reply : UNKNOWN
  } catch {
    return UNKNOWN
  } finally {
    clearTimeout(timer)
  }
}
