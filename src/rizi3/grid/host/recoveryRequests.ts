import { isRecord } from '../../../common/isRecord.ts'
import { randomId } from '../../../common/randomId.ts'
import { hostBus } from '../../shell/bus/hostBus.ts'
import type { HostAnswer, RecoveryRequest } from '../core/index.ts'
import { OFFLINE_SYNC_PROTOCOL } from './offlineScope.ts'

/** The questions about who brings a table's writes to the server, and about taking them over. */
const GRID_RECOVERY_EVENTS = {
  state: 'editor.grid.recovery.state',
  handoff: 'editor.grid.recovery.handoff',
} as const satisfies Record<RecoveryRequest, string>

type Question = Readonly<Record<string, unknown>>

declare module '../../shell/bus/hostEvents.ts' {
  interface Asked {
    'editor.grid.recovery.state': { question: Question; reply: unknown }
    'editor.grid.recovery.handoff': { question: Question; reply: unknown }
  }
}

const TIMEOUT_MS = 1100
const UNKNOWN: HostAnswer = { state: 'unknown' }
const STATES: readonly unknown[] = ['source-owned', 'host-owned', 'settled', 'rejected']

/** Asks the host about a table's writes. An answer that is late, or to another question, says nothing. */
export async function requestHostRecovery(request: RecoveryRequest, payload: Question): Promise<HostAnswer> {
  const marks = { requestId: randomId(), offlineSyncProtocol: OFFLINE_SYNC_PROTOCOL }
  let timer: ReturnType<typeof setTimeout> | undefined
  const late = new Promise<undefined>(resolve => {
    timer = setTimeout(() => resolve(undefined), TIMEOUT_MS)
  })
  try {
    const asked = hostBus.emitAsync(GRID_RECOVERY_EVENTS[request], { ...payload, ...marks })
    const reply = await Promise.race([asked, late])
    const isAnswer =
      isRecord(reply) &&
      reply.requestId === marks.requestId &&
      reply.offlineSyncProtocol === marks.offlineSyncProtocol &&
      STATES.includes(reply.state)
    return isAnswer ? (reply as unknown as HostAnswer) : UNKNOWN
  } catch {
    return UNKNOWN
  } finally {
    clearTimeout(timer)
  }
}
