import { hostBus } from '../shell/bus/hostBus.ts'
import { getHostProps } from '../shell/config/hostConfiguration.ts'
import { Platform } from '../shell/platform.ts'

/** What happened to a recording, for those who look after the product. The fields of the stage come last. */
interface RecordingDiagnostic {
  stage: string
  cardId: string
  docLocalId?: string
  orgId?: string
  userId?: string
  recordingSource: 'meeting_note_card'
  /** Which of the card's recordings, from 1. */
  segmentIndex?: number
  segmentCount?: number
  online?: boolean
  [field: string]: unknown
}

/** Which of a card's recordings a report is about. */
export type Segment = Pick<RecordingDiagnostic, 'segmentIndex' | 'segmentCount'>

type Diagnostic = RecordingDiagnostic | { stage: string; [field: string]: unknown }

declare module '../shell/bus/hostEvents.ts' {
  interface ToHost {
    'editor.recording.diagnostic': Diagnostic
  }
}

/** Stages that may come again and again, with what tells one cause from another: each is reported once within this time. */
const REPEATED: Record<string, string> = {
  playback_failed: 'reason',
  local_audio_read: 'result',
  local_audio_unavailable: 'reason',
}
const QUIET_TIME = 60_000
const MOST_REMEMBERED = 400
const reportedAt = new Map<string, number>()

function isRepeated(stage: string, cardId: string, fields: Record<string, unknown>): boolean {
  if (!(stage in REPEATED)) return false
  const key = JSON.stringify([stage, cardId, fields.segmentIndex, fields[REPEATED[stage]]])
  const now = performance.now()
  const isRecent = now - (reportedAt.get(key) ?? Number.NEGATIVE_INFINITY) < QUIET_TIME
  if (isRecent) return true
  reportedAt.delete(key)
  reportedAt.set(key, now)
  const [oldest] = reportedAt.keys()
  if (reportedAt.size > MOST_REMEMBERED) reportedAt.delete(oldest)
  return false
}

/** Tells the host about one stage of a recording. The native app has its own records. */
export function emitRecordingDiagnostic(
  stage: string,
  cardId: string,
  fields: Record<string, unknown> = {},
): void {
  if (Platform.isApp() || isRepeated(stage, cardId, fields)) return
  const { docLocalId, orgId, userId } = getHostProps() ?? {}
  emitDiagnostic({
    stage,
    cardId,
    docLocalId,
    orgId,
    userId,
    recordingSource: 'meeting_note_card',
    online: globalThis.navigator?.onLine,
    ...fields,
  })
}

/** The same for what isn't recorded by a card. */
export function emitDiagnostic(diagnostic: Diagnostic): void {
  try {
    hostBus.emit('editor.recording.diagnostic', diagnostic)
  } catch {
    // Nobody waits for it.
  }
}
