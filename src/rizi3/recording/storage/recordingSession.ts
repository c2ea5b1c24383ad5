import type { RecordingStore } from '../audio/recorder.ts'
import { discardRecording } from './localRecordings.ts'
import { holdLock, recordingLock } from './namedLocks.ts'
import {
  type RecordingSessionMeta,
  type RecoveryIdentity,
  recordingDirName,
  segmentFileName,
} from './recordingFiles.ts'
import { announceRecording } from './recoveryChannel.ts'
import { callOpfsWorker } from './workerChannel.ts'

/**
 * One recording as it is written to this device, slice by slice. Until its end this page holds the recording's lock, so
 * that other tabs know that it isn't theirs to upload.
 */
export class LocalRecordingSession implements RecordingStore {
  readonly dir: string
  /** Some sound is missing on the device: only this page has all of it. */
  hasFailed = false
  private readonly meta: RecordingSessionMeta
  private queue: Promise<void>
  private releaseLock: () => void = () => {}
  private segments = 0
  private isEnded = false

  constructor(startedAt: number, identity: RecoveryIdentity) {
    this.dir = recordingDirName(identity.cardId, startedAt)
    const { dir } = this
    this.meta = { ...identity, schemaVersion: 1, dir, state: 'recording' }
    this.queue = holdLock(recordingLock(dir)).then(release => {
      if (release) this.releaseLock = release
    })
    const meta = { ...this.meta }
    const isNoted = this.write(() => callOpfsWorker('saveMeta', { dir, meta }), '保存录音身份失败')
    // Other tabs wait for the lock from now on, and upload what is there if this page goes without an end.
    void isNoted.then(() => announceRecording(dir))
    console.log('[recording-storage] 新建本地会话', dir)
  }

  beginSegment(mimeType: string) {
    const file = segmentFileName(++this.segments, mimeType)
    return (chunk: Blob) => {
      void this.write(async () => {
        // A file with a hole in it can't be played beyond that.
        if (this.hasFailed) return
        const bytes = await chunk.arrayBuffer()
        await callOpfsWorker('appendChunk', { dir: this.dir, file, bytes }, [bytes])
      }, '写入录音失败')
    }
  }

  /** Says what is still to be done with the recording once it has ended. */
  markRecordingPending(isTranscriptComplete: boolean, noteContent: string) {
    this.meta.state = isTranscriptComplete ? 'archive-pending' : 'pending'
    this.meta.noteContent = noteContent
  }

  /**
   * Ends the recording after its last chunk. What can be uploaded from here is announced to all tabs. When something is
   * missing on the device, this page keeps the lock until it has uploaded the sound from memory and called `discard`.
   */
  async end(): Promise<void> {
    if (this.isEnded) return
    this.isEnded = true
    console.log('[recording-storage] 结束本地会话', this.dir)
    const finish = () =>
      callOpfsWorker('finish', {
        dir: this.dir,
        meta: { ...this.meta, state: this.hasFailed ? 'blocked' : this.meta.state },
      })
    await this.write(finish, '保存补传任务失败，保留录音')
    if (this.hasFailed) return
    this.releaseLock()
    announceRecording(this.dir)
  }

  /** The page is going away: there is no time for the queue, and the worker takes this one message as it comes. */
  endAtOnce() {
    if (this.isEnded) return
    this.isEnded = true
    void callOpfsWorker('finish', { dir: this.dir, meta: this.meta }).catch(() => {})
  }

  /** Deletes the recording: it is safe elsewhere, or nobody may have it. */
  async discard(): Promise<void> {
    this.isEnded = true
    await this.queue
    try {
      await discardRecording(this.dir, true)
    } catch (error) {
      console.warn('[recording-storage] 放弃录音时删除本地目录失败', error)
    }
    this.releaseLock()
  }

  private write(step: () => Promise<unknown>, failure: string): Promise<void> {
    this.queue = this.queue.then(step).then(
      () => {},
      error => {
        this.hasFailed = true
        console.warn(`[recording-storage] ${failure}`, error)
      },
    )
    return this.queue
  }
}
