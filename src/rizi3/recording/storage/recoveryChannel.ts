const NAME = 'orvik-memo-recording-recovery'

/** What the pages of this origin tell each other about recordings that wait for their upload. */
type RecoveryMessage = PendingRecording | RetryRequest | RecoveryReport

interface PendingRecording {
  type: 'pending'
  dir: string
}

/** The user asks again for the summary of a card. */
interface RetryRequest {
  type: 'retry'
  dir?: string
  cardId: string
  docLocalId: string
  accountId: string
  orgId: string
}

/** How the upload of a recording stands. */
export interface RecoveryReport {
  type: 'queued' | 'uploading' | 'completed' | 'failed'
  dir: string
  /** "archive" when only the sound was uploaded. */
  purpose?: 'archive'
  /** Whether another attempt may help. */
  retryable?: boolean
  /** The sound reached the summary service. */
  summarySubmitted?: boolean
  /** What the service said to it. */
  summaryBusinessSucceeded?: boolean
  summaryNoticeDismissed?: boolean
  summaryNoticeDismissalPending?: boolean
  manualAttempted?: boolean
}

/** Tells every page of this origin, this one included. */
export function postRecoveryMessage(message: RecoveryMessage): void {
  if (typeof BroadcastChannel === 'undefined') return
  const channel = new BroadcastChannel(NAME)
  channel.postMessage(message)
  channel.close()
}

export const announceRecording = (dir: string) => postRecoveryMessage({ type: 'pending', dir })

/** Hears every message until the returned function is called. */
export function onRecoveryMessage(listener: (message: RecoveryMessage) => void): () => void {
  if (typeof BroadcastChannel === 'undefined') return () => {}
  const channel = new BroadcastChannel(NAME)
  channel.onmessage = ({ data }) => listener(data as RecoveryMessage)
  return () => channel.close()
}
