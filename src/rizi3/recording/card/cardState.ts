import type { MeetingCardAttributes } from '../block/attributes.ts'
import { isUnderWay, RecordingStatus } from '../status.ts'
import type { RecordingView } from './control.ts'

/** How a card looks, from what its block says and what this page does. */
export type CardPhase =
  /** Nothing has been recorded. */
  | 'new'
  | 'recording'
  | 'paused'
  /** Says that it records, but nobody has heard of its recorder for a while. */
  | 'interrupted'
  /** Broke off, and can be gone on with. */
  | 'broken'
  | 'finished'

export function cardPhase(
  { recordingStatus, recordStartTime, recordEndTime, summaryContent, audioFiles }: MeetingCardAttributes,
  own: RecordingView | null,
  isInterrupted: boolean,
): CardPhase {
  if (own && isUnderWay(own.status)) return own.status === RecordingStatus.PAUSED ? 'paused' : 'recording'
  if (isUnderWay(recordingStatus)) {
    if (isInterrupted) return 'interrupted'
    return recordingStatus === RecordingStatus.PAUSED ? 'paused' : 'recording'
  }
  if (recordStartTime && !recordEndTime) return 'broken'
  return recordEndTime || summaryContent || audioFiles ? 'finished' : 'new'
}
