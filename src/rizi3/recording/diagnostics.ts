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

declare module '../shell/bus/hostEvents.ts' {
  interface ToHost {
    'editor.recording.diagnostic': RecordingDiagnostic | { stage: string; [field: string]: unknown }
  }
}

/** Tells the host about one stage of a recording. The native app has its own records. */
export function emitRecordingDiagnostic(
  stage: string,
  cardId: string,
  fields: Record<string, unknown> = {},
): void {
  if (Platform.isApp()) return
  const { docLocalId, orgId, userId } = getHostProps() ?? {}
  try {
    hostBus.emit('editor.recording.diagnostic', {
      stage,
      cardId,
      docLocalId,
      orgId,
      userId,
      recordingSource: 'meeting_note_card',
      online: globalThis.navigator?.onLine,
      ...fields,
    })
  } catch {
    // Nobody waits for it.
  }
}
