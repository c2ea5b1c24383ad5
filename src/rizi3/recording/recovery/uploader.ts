import type { Editor } from '@tiptap/core'
import { useEditorStore } from '../../shell/editorStore.ts'
import { mayEditNow } from '../../shell/editRight.ts'
import { addRecordings, cardBlockIn } from '../card/cardBlock.ts'
import { MeetingCardRegistry } from '../card/registry.ts'
import { backOffDelay, MOST_ATTEMPTS, SETTINGS } from '../settings.ts'
import {
  discardRecording,
  listLocalRecordings,
  onOwnerChange,
  readRecordingFile,
} from '../storage/localRecordings.ts'
import { holdLock, playbackLock, recordingLock } from '../storage/namedLocks.ts'
import type { RecordingSessionMeta, StoredRecording } from '../storage/recordingFiles.ts'
import { onRecoveryMessage, postRecoveryMessage, type RecoveryReport } from '../storage/recoveryChannel.ts'
import { callOpfsWorker } from '../storage/workerChannel.ts'
import { type MeetingGenerateResult, uploadMeetingSound } from '../upload/meetingUpload.ts'

/**
 * Uploads what was recorded for this memo on this device, oldest first: after a regular stop as after a crash. Runs
 * beside the open memo until the returned function is called.
 */
export function startRecoveryUploader(editor: Editor): () => void {
  const closing = new AbortController()
  const { signal } = closing
  const taken = new Set<string>()
  let queue: Promise<unknown> = Promise.resolve()

  async function look(failures = 0): Promise<void> {
    const recordings = await listLocalRecordings().catch(error => {
      console.log('[recording-storage] The file store of this page is not available', error)
      return null
    })
    if (!recordings) {
      if (failures + 1 === MOST_ATTEMPTS) return
      await pause(backOffDelay(failures), signal)
      return signal.aborted ? undefined : look(failures + 1)
    }
    for (const { dir, meta } of recordings) if (meta && !taken.has(dir) && !signal.aborted) void takeUp(dir)
  }

  /** Whoever still records holds the lock, and so does a tab that is uploading already. */
  async function takeUp(dir: string) {
    taken.add(dir)
    const release = await holdLock(recordingLock(dir), { signal }).catch(() => null)
    try {
      if (!release) return
      await endBrokenRecording(dir).catch(error => console.warn('[recording-storage]', error))
      const turn = queue.then(() => upload(dir))
      queue = turn.catch(error => console.warn('[recording-storage] 补传失败', error))
      await queue
    } finally {
      release?.()
      taken.delete(dir)
    }
  }

  async function upload(dir: string) {
    // Before that the card and what it plays aren't here. And nobody would learn from a read-only memo where the sound is.
    await until(() => useEditorStore.getState().provider?.isSynced !== false && mayEditNow(), signal)
    const recording = (await listLocalRecordings()).find(each => each.dir === dir)
    if (!recording?.meta || signal.aborted) return
    const { meta, files } = recording
    if (!files.length) return discardRecording(dir)
    // Its page was gone before it was deleted.
    if (meta.state === 'uploaded') return discardUnplayed(dir)
    const block = cardBlockIn(editor, meta.cardId)
    const { recordStartTime, summaryContent, summaryContentJSON } = block.attributes()
    // Somebody else has gone on with the meeting and ended it. People may have corrected its summary since.
    const hasSummary =
      Boolean(summaryContent || summaryContentJSON) &&
      !MeetingCardRegistry.recoveryManualAttempted.has(meta.cardId)
    // A new meeting has begun on the card since.
    const isOutdated = recordStartTime !== null && recording.endedAt < recordStartTime
    const purpose = meta.state === 'archive-pending' || isOutdated || hasSummary ? 'archive' : undefined
    const report = (type: RecoveryReport['type'], fields: Partial<RecoveryReport> = {}) =>
      postRecoveryMessage({
        type,
        dir,
        ...(purpose && { purpose }),
        ...(MeetingCardRegistry.recoveryManualAttempted.has(meta.cardId) && { manualAttempted: true }),
        ...fields,
      })

    report('queued')
    for (let attempt = 0; attempt < MOST_ATTEMPTS && !signal.aborted; attempt++) {
      if (attempt) await pause(backOffDelay(attempt), signal)
      await untilOnline(signal)
      // Since the last attempt, the memo may have become read-only.
      await until(mayEditNow, signal)
      if (signal.aborted) return
      report('uploading')
      const result = await tryUpload(recording, meta, purpose)
      if (result?.status !== 'success') continue
      if (signal.aborted) return
      if (!isOutdated) addRecordings(block, result.downloadUrl)
      // Until the server knows where the sound is, this device has the only copy that can be found.
      await until(() => !useEditorStore.getState().provider?.hasUnsyncedChanges, signal)
      if (signal.aborted) return
      // Only now nobody else uploads it.
      await callOpfsWorker('saveMeta', { dir, meta: { ...meta, state: 'uploaded' } })
      discardUnplayed(dir)
      const { summaryBusinessSucceeded } = result
      report('completed', { summarySubmitted: !purpose, summaryBusinessSucceeded, retryable: false })
      return
    }
    if (!signal.aborted) report('failed', { retryable: true })
  }

  const endListening = onRecoveryMessage(({ type }) => {
    if (type === 'pending' || type === 'retry') void look()
  })
  const endFollowing = onOwnerChange(() => void look())
  const lookAgain = () => void look()
  window.addEventListener('online', lookAgain)
  void look()
  return () => {
    closing.abort()
    endListening()
    endFollowing()
    window.removeEventListener('online', lookAgain)
  }
}

/** Its page is gone: from now on nobody has to think that it still records. */
async function endBrokenRecording(dir: string) {
  const recording = (await listLocalRecordings()).find(each => each.dir === dir)
  if (recording?.meta?.state === 'recording')
    await callOpfsWorker('saveMeta', { dir, meta: { ...recording.meta, state: 'pending' } })
}

async function tryUpload(
  { dir, files }: StoredRecording,
  { cardId, lang, noteContent }: RecordingSessionMeta,
  purpose: 'archive' | undefined,
): Promise<MeetingGenerateResult | null> {
  try {
    const sound = await Promise.all(files.map(({ name }) => readRecordingFile(dir, name)))
    const notes = purpose ? { purpose } : { noteContent }
    return await uploadMeetingSound({ cardId, lang, ...notes, sound, isRecording: true })
  } catch (error) {
    console.warn('[recording-storage] 上传失败，本地文件仍在', error)
    return null
  }
}

/** Deletes a recording as soon as nobody plays it. */
function discardUnplayed(dir: string) {
  void holdLock(playbackLock(dir)).then(async release => {
    await discardRecording(dir).catch(error => console.warn('[recording-storage]', error))
    release?.()
  })
}

function untilOnline(signal: AbortSignal): Promise<unknown> {
  if (navigator.onLine !== false) return Promise.resolve()
  return new Promise(resolve => {
    window.addEventListener('online', resolve, { once: true, signal })
    signal.addEventListener('abort', resolve, { once: true })
  })
}

async function until(isTrue: () => boolean, signal: AbortSignal) {
  while (!isTrue() && !signal.aborted) await pause(SETTINGS.savedCheck, signal)
}

function pause(duration: number, signal: AbortSignal): Promise<unknown> {
  return new Promise(resolve => {
    const end = () => {
      clearTimeout(timer)
      signal.removeEventListener('abort', end)
      resolve(null)
    }
    const timer = setTimeout(end, duration)
    signal.addEventListener('abort', end)
  })
}
