/** The directory of the private file store that holds the recordings of this origin, one directory each. */
export const RECORDINGS_ROOT = 'memo-recordings'

/** The user who records, and the memo. Not every host names the account and the organisation, or does so from the start. */
export interface RecordingOwner {
  userId: string
  docLocalId: string
  accountId?: string
  orgId?: string
}

/** What is needed to upload a recording after its page is gone. */
export interface RecoveryIdentity extends RecordingOwner {
  cardId: string
  lang: string
  /** The card's notes as plain text. */
  noteContent: string
}

/**
 * "recording" until a regular end; "archive-pending" when only the sound has to be uploaded, because the summary comes
 * from the live transcript; "blocked" when a write has failed; "uploaded" until nobody plays it any more.
 */
export type RecordingState = 'recording' | 'pending' | 'archive-pending' | 'blocked' | 'uploaded'

export interface RecordingSessionMeta extends RecoveryIdentity {
  schemaVersion: 1
  dir: string
  state: RecordingState
}

/** A recording as it lies on the device. Its files are the segments with sound in them, in their order. */
export interface StoredRecording {
  dir: string
  files: { name: string; size: number }[]
  /** When its last sound was written. */
  endedAt: number
  /** Missing in recordings of older builds that were uploaded, or never could be: they are only played. */
  meta: RecordingSessionMeta | null
  owner: RecordingOwner | null
}

export function recordingDirName(cardId: string, startedAt: number): string {
  return `${cardId}__${startedAt}`
}

/** Names come from other pages and tabs: they must not lead out of the directory of recordings. */
export function isRecordingDir(name: string): boolean {
  return /^[^/\\]+__\d+$/.test(name)
}

export function cardIdOfRecordingDir(dir: string): string {
  return dir.split('__')[0]
}

export const byNumber = (one: string, other: string) => one.localeCompare(other, 'en', { numeric: true })

export const FILES = {
  /** Written in turn, so that one is whole whenever the device goes off. */
  recovery: ['recovery-0.json', 'recovery-1.json'],
  /** Written by older builds in place of the others. */
  owner: 'owner.json',
} as const

export const SEGMENT_FILE = /^segment-\d+\.\w+$/

export function segmentFileName(index: number, mimeType: string): string {
  const extension = mimeType.includes('mp4') ? 'm4a' : mimeType.includes('ogg') ? 'ogg' : 'webm'
  return `segment-${index}.${extension}`
}
