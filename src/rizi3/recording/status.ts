/** Where a recording stands. The block holds it as text; ERROR is never stored. */
export const RecordingStatus = {
  IDLE: 'IDLE',
  RECORDING: 'RECORDING',
  PAUSED: 'PAUSED',
  STOPPED: 'STOPPED',
  ERROR: 'ERROR',
} as const
export type RecordingStatus = (typeof RecordingStatus)[keyof typeof RecordingStatus]

/** Whether a card with this status has a recording that isn't over. */
export function isUnderWay(status: unknown): boolean {
  return status === RecordingStatus.RECORDING || status === RecordingStatus.PAUSED
}

/** What the card tells the user about its recording. */
export const RecordingNoticeKind = {
  SILENCE_PAUSED: 'SILENCE_PAUSED',
  NO_SPEECH_PAUSED: 'NO_SPEECH_PAUSED',
  PAUSE_TIMEOUT: 'PAUSE_TIMEOUT',
  MEETING_TIMEOUT: 'MEETING_TIMEOUT',
  MIC_INTERRUPTED: 'MIC_INTERRUPTED',
  MIC_DISCONNECTED: 'MIC_DISCONNECTED',
  CROSS_CARD_RECORDING: 'CROSS_CARD_RECORDING',
  CROSS_TAB_RECORDING: 'CROSS_TAB_RECORDING',
  HTTPS_REQUIRED: 'HTTPS_REQUIRED',
  MIC_UNAVAILABLE: 'MIC_UNAVAILABLE',
  MIC_PERMISSION_DENIED: 'MIC_PERMISSION_DENIED',
  MIC_PERMISSION_ERROR: 'MIC_PERMISSION_ERROR',
  NO_RECORDING_DATA: 'NO_RECORDING_DATA',
} as const
export type RecordingNoticeKind = (typeof RecordingNoticeKind)[keyof typeof RecordingNoticeKind]

/** INTERRUPTED: something else took the microphone for a while. DEVICE_LOST: it is gone. */
export const MicLossKind = { INTERRUPTED: 'INTERRUPTED', DEVICE_LOST: 'DEVICE_LOST' } as const
export type MicLossKind = (typeof MicLossKind)[keyof typeof MicLossKind]
