import { listenToPage } from '../../../common/listenToPage.ts'
import { registerQuitHandshake } from '../coordination/quitHandshake.ts'
import { backOffDelay, MOST_ATTEMPTS } from '../settings.ts'
import type { HostRecording } from './hostRecording.ts'
import { PageRecording } from './pageRecording.ts'

interface RecordedCard {
  /** The recording that hasn't ended. */
  recording(): PageRecording | HostRecording | null
  endForQuit(): Promise<void>
  /** Uploads the sound in memory, and has the summary written from it unless the live transcript is whole. */
  upload(isTranscriptComplete: boolean): Promise<void>
}

/**
 * The recordings of a card that have ended and aren't uploaded yet. While this page has the only copy of some sound, the app
 * and the browser ask before they close.
 */
export class EndedRecordings {
  private recordings: PageRecording[] = []
  /** The upload of what the device couldn't keep. */
  private uploading: Promise<void> | null = null
  private endHold: (() => void) | null = null

  constructor(private readonly card: RecordedCard) {}

  get isEmpty(): boolean {
    return !this.recordings.length
  }

  /** What the device couldn't keep. */
  get sound(): Blob[] {
    return this.recordings.flatMap(({ sound }) => sound)
  }

  add(recording: PageRecording) {
    this.recordings.push(recording)
  }

  /** Gives all of them to the caller. */
  take(): PageRecording[] {
    return this.recordings.splice(0)
  }

  /** Forgets those that have been uploaded. */
  forget(isSafe: (recording: PageRecording) => boolean) {
    const safe = this.recordings.filter(isSafe)
    this.recordings = this.recordings.filter(each => !safe.includes(each))
    // The device has only a part of these. It deletes the others itself.
    for (const recording of safe) if (recording.isAtRisk) void recording.discard()
    this.followRisk()
  }

  /** Uploads what the device couldn't keep. What it has whole is uploaded from there, by whichever page gets to it. */
  uploadFromMemory(attempt = 1): Promise<void> {
    const atRisk = this.recordings.filter(({ isAtRisk }) => isAtRisk)
    // A recording that is gone on with is uploaded as a whole.
    if (!atRisk.length || this.card.recording()) return Promise.resolve()
    const isComplete = atRisk.every(({ isTranscriptComplete }) => isTranscriptComplete)
    this.uploading ??= this.card.upload(isComplete).finally(() => {
      this.uploading = null
      // Whoever has the summary won't ask for another attempt.
      if (isComplete && attempt < MOST_ATTEMPTS)
        setTimeout(() => void this.uploadFromMemory(attempt + 1), backOffDelay(attempt))
    })
    return this.uploading
  }

  /** Call it when a recording has begun or ended. */
  followRisk() {
    const isAtRisk =
      this.card.recording() instanceof PageRecording || this.recordings.some(recording => recording.isAtRisk)
    if (!isAtRisk) {
      this.endHold?.()
      this.endHold = null
    } else if (!this.endHold) {
      const ends = [
        registerQuitHandshake(() => this.prepareQuit()),
        listenToPage('beforeunload', event => event.preventDefault()),
        listenToPage('online', () => void this.uploadFromMemory()),
      ]
      this.endHold = () => {
        for (const end of ends) end()
      }
    }
  }

  private async prepareQuit() {
    await this.card.endForQuit()
    await this.uploadFromMemory()
    if (this.recordings.some(({ isAtRisk }) => isAtRisk))
      throw new Error('The recording is neither on the device nor uploaded')
  }
}
