import { isAiAvailable } from '../../shell/config/features.ts'
import { getHostProps } from '../../shell/config/hostConfiguration.ts'
import { translate } from '../../shell/i18n.ts'
import { showHostToast, ToastType } from '../../shell/services/hostToast.ts'
import { emitRecordingDiagnostic } from '../diagnostics.ts'
import { listLocalRecordings } from '../storage/localRecordings.ts'
import { cardIdOfRecordingDir } from '../storage/recordingFiles.ts'
import { onRecoveryMessage, postRecoveryMessage, type RecoveryReport } from '../storage/recoveryChannel.ts'
import { type MeetingGenerateResult, mostUploadBytes, uploadMeetingSound } from '../upload/meetingUpload.ts'
import { addRecordings, type CardBlock } from './cardBlock.ts'
import { MeetingCardRegistry } from './registry.ts'
import { requestSummaryRetry } from './serverRequests.ts'

const ACCEPTED_AUDIO_EXTENSIONS = ['mp3', 'wav', 'mp4', 'm4a', 'aac', 'ogg', 'opus', 'webm', 'flac']

/** The filter of the file picker. */
export const AUDIO_FILE_ACCEPT = `${ACCEPTED_AUDIO_EXTENSIONS.map(each => `.${each}`).join()},audio/*`

/** What the card shows of its summary, beside the summary itself. */
export interface SummaryView {
  /** What a summary was asked for by; null while none is on its way from here. */
  request: 'sync' | 'uploadAudio' | 'retry' | null
  /** When the service has promised a summary that isn't there yet. */
  promisedAt: number | null
  error: string | null
  /** Another attempt would end the same way. */
  isFinal: boolean
  /** The recording whose summary failed for good. */
  failedDir: string | null
  /** Repeats an upload that failed. It replaces no summary. */
  retryUpload: (() => void) | null
}

const NOTHING: SummaryView = {
  request: null,
  promisedAt: null,
  error: null,
  isFinal: false,
  failedDir: null,
  retryUpload: null,
}

interface RecordedCard {
  changed(): void
  hasLeftOrganisation(): boolean
  isRecording(): boolean
  language(): string
  /** What this page still holds of the recording. */
  soundInMemory(): Blob[]
  /** The recordings of which this says so have been uploaded. */
  soundIsSafe(isSafe: (recording: { sound: readonly Blob[]; dir?: string }) => boolean): void
}

/** Gets the summary of a meeting: by uploading its sound, or by asking the server once more. */
export class CardSummary {
  view = NOTHING
  /** Rises when whatever is on its way no longer counts. */
  private edition = 0
  private archives = 0
  /** The summary at the last change of the view. */
  private known: SummarySnapshot = { summaryContent: '', summaryContentJSON: null }
  private readonly endListening: () => void

  constructor(
    private readonly block: CardBlock,
    private readonly card: RecordedCard,
  ) {
    this.endListening = onRecoveryMessage(message => {
      if (message.type === 'pending' || message.type === 'retry') return
      if (cardIdOfRecordingDir(message.dir) === block.cardId) this.handleRecoveryStatus(message)
    })
  }

  /** What is being uploaded still arrives. */
  dispose() {
    this.endListening()
  }

  get isWritingFromFile(): boolean {
    return this.view.request === 'uploadAudio'
  }

  get isUploading(): boolean {
    return this.archives > 0 || this.view.request === 'sync'
  }

  /** Begins anew with a recording. */
  reset() {
    this.edition++
    this.show(NOTHING)
    const { cardId } = this.block
    MeetingCardRegistry.recoveryManualAttempted.delete(cardId)
    MeetingCardRegistry.dismissedSummaryRecoveryDir.delete(cardId)
  }

  /** Takes no more notice of what is under way, and expects no summary. */
  abandon() {
    this.edition++
    this.show({ ...NOTHING, isFinal: true })
  }

  /** A new meeting doesn't play the old one. */
  forgetRecordings() {
    this.block.document?.getMap('aiMeetingAudios').delete(this.block.cardId)
  }

  /** Keeps the sound of a meeting whose summary comes from the live transcript. */
  async uploadArchive(): Promise<void> {
    const sound = this.card.soundInMemory()
    const { edition } = this
    if (!sound.length) return this.skip('archive', 'auto', 'no_data')
    this.archives++
    if (this.view.error) this.show(NOTHING)
    try {
      this.noteUpload('archive', 'auto', sound)
      const result = await this.upload(sound, 'archive')
      this.record('archive_response', { status: result.status ?? 'error' })
      if (result.status !== 'success') throw new Error(result.errorMsg)
    } catch (error) {
      console.warn('[AIMeetingNote] 存档上传失败，本地文件仍在', error)
      this.skip('archive', 'auto', 'process_failed')
      const retryUpload = () => void this.uploadArchive()
      if (edition === this.edition)
        this.fail(translate('memo.meeting.recording.process.failed'), { retryUpload })
    } finally {
      this.archives--
    }
  }

  /** Has the summary written from the sound: of this page, or of the device. */
  async syncAndGenerate(isManual = true): Promise<void> {
    const source = isManual ? 'manual' : 'auto'
    if (this.view.request) return this.skip('generate', source, 'in_progress')
    if (this.card.hasLeftOrganisation()) return this.skip('generate', source, 'org_exit')
    if (isManual) MeetingCardRegistry.recoveryManualAttempted.add(this.block.cardId)
    const sound = this.card.soundInMemory()
    if (!sound.length) return this.skip('generate', source, 'no_data')
    if (navigator.onLine === false) {
      this.skip('generate', source, 'offline')
      return this.fail(translate('memo.meeting.summary.generate.failed'))
    }
    const { edition } = this
    const before = this.takeSummarySnapshot()
    this.show({ ...NOTHING, request: 'sync' })
    this.block.write({ summaryContent: '', summaryContentJSON: null })
    try {
      this.noteUpload('generate', source, sound)
      const result = await this.upload(sound)
      if (edition !== this.edition) return
      this.record('sync_upload_response', { status: result.status ?? 'error' })
      if (result.status === 'success' && result.summaryBusinessSucceeded !== false) return this.awaitSummary()
      this.restoreSummary(before)
      this.fail(result.errorMsg || translate('memo.meeting.summary.generate.failed'), {
        isFinal: result.summaryBusinessSucceeded === false,
      })
    } catch (error) {
      if (edition !== this.edition) return
      console.error('[AIMeetingNote] 录音数据处理失败:', error)
      this.skip('generate', source, 'process_failed')
      this.restoreSummary(before)
      this.fail(translate('memo.meeting.recording.process.failed'))
    }
  }

  /** "Write summary": from sound that isn't uploaded yet, and else from what the server has. */
  async retrySummary(): Promise<void> {
    if (this.view.request || !isAiAvailable()) return
    if (navigator.onLine === false) return this.fail(translate('memo.meeting.summary.offline'))
    if (this.card.soundInMemory().length) return this.syncAndGenerate()
    const { cardId } = this.block
    const onDevice = await listLocalRecordings().catch(() => [])
    // Where only the sound waits for its upload, the summary is written from the live transcript.
    const waiting = onDevice.find(
      ({ meta }) => meta?.cardId === cardId && !['archive-pending', 'uploaded'].includes(meta.state),
    )
    if (waiting) {
      MeetingCardRegistry.recoveryManualAttempted.add(cardId)
      return this.uploadFromDevice(waiting.dir)
    }
    const before = this.takeSummarySnapshot()
    const answer = requestSummaryRetry(cardId, this.card.language())
    if (!answer) return
    const edition = ++this.edition
    this.show({ ...NOTHING, request: 'retry' })
    const { code } = await answer
    if (edition !== this.edition || this.view.request !== 'retry') return
    if (code === 0) this.awaitSummary(before)
    else this.fail(translate('memo.meeting.summary.generate.failed'))
  }

  /** The native app has recorded the meeting, and uploaded it without being asked. */
  handleUploadOfApp({ status, downloadUrl, errorMsg, summaryBusinessSucceeded }: MeetingGenerateResult) {
    if (this.card.hasLeftOrganisation()) return
    if (status === 'success') addRecordings(this.block, downloadUrl)
    if (this.view.request) return
    const isRejected = summaryBusinessSucceeded === false
    if (status === 'success' && !isRejected) this.awaitSummary()
    else this.fail(errorMsg || translate('memo.meeting.summary.generate.failed'), { isFinal: isRejected })
  }

  /** The service has a summary to write. It may have been quicker than its answer. */
  private awaitSummary(before: SummarySnapshot = { summaryContent: '', summaryContentJSON: null }) {
    const isThere = summaryChangedSince(this.takeSummarySnapshot(), before)
    this.show(isThere ? NOTHING : { ...NOTHING, promisedAt: Date.now() })
  }

  /** Call it when the summary in the block has changed. */
  handleSummary() {
    const { promisedAt, error, retryUpload } = this.view
    // What wasn't uploaded is still missing.
    const isAboutSummary = promisedAt || (error && !retryUpload)
    if (isAboutSummary && summaryChangedSince(this.takeSummarySnapshot(), this.known)) this.show(NOTHING)
  }

  /** Has the summary of a meeting written that was recorded elsewhere. */
  async uploadAudioFile(file: File): Promise<void> {
    const extension = /\.([^.]*)$/.exec(file.name)?.[1].toLowerCase() ?? ''
    if (!ACCEPTED_AUDIO_EXTENSIONS.includes(extension))
      return showHostToast(translate('memo.meeting.audio.unsupported'), ToastType.ERROR)
    if (file.size > mostUploadBytes())
      return showHostToast(translate('memo.meeting.audio.oversize'), ToastType.ERROR)
    const edition = ++this.edition
    const before = this.takeSummarySnapshot()
    this.show({ ...NOTHING, request: 'uploadAudio' })
    try {
      const result = await this.upload([file])
      if (edition !== this.edition) return
      this.record('summary_request_response', { status: result.status ?? 'error' })
      this.show(NOTHING)
      if (result.status === 'success' && result.summaryBusinessSucceeded !== false)
        return this.awaitSummary(before)
      const text = result.errorMsg || translate('memo.meeting.summary.generate.failed')
      showHostToast(text, ToastType.ERROR)
    } catch (error) {
      if (edition !== this.edition) return
      console.error('[AIMeetingNote] 上传音频文件处理失败:', error)
      this.show(NOTHING)
      showHostToast(translate('memo.meeting.audio.failed'), ToastType.ERROR)
    }
  }

  /** Shows how the upload of a recording from the device stands. It may run in another tab. */
  handleRecoveryStatus(report: RecoveryReport) {
    const { type, dir, purpose, retryable, summarySubmitted, summaryBusinessSucceeded } = report
    if (this.card.hasLeftOrganisation() || type === 'queued') return
    if (type === 'completed') this.card.soundIsSafe(each => each.dir === dir)
    if (this.card.isRecording()) return
    const retryUpload = () => this.uploadFromDevice(dir)
    if (purpose === 'archive') {
      // The summary doesn't need this sound, but nobody else has it.
      if (type === 'failed') this.fail(translate('memo.meeting.recording.process.failed'), { retryUpload })
      else if (this.view.error) this.show(NOTHING)
      return
    }
    if (type === 'uploading') return this.show({ ...NOTHING, request: 'sync' })
    if (type === 'completed' && summaryBusinessSucceeded !== false) return this.awaitSummary()
    const { cardId } = this.block
    const isFinal = retryable === false
    const isDismissed =
      report.summaryNoticeDismissed ||
      report.summaryNoticeDismissalPending ||
      MeetingCardRegistry.dismissedSummaryRecoveryDir.get(cardId) === dir
    if (isFinal && isDismissed) {
      MeetingCardRegistry.dismissedSummaryRecoveryDir.set(cardId, dir)
      return this.show({ ...NOTHING, isFinal })
    }
    if (report.manualAttempted) MeetingCardRegistry.recoveryManualAttempted.add(cardId)
    const isUnclear = summarySubmitted && summaryBusinessSucceeded !== false
    const key = isUnclear ? 'memo.meeting.recording.process.failed' : 'memo.meeting.summary.generate.failed'
    this.fail(translate(key), { isFinal, failedDir: dir, ...(type === 'failed' && { retryUpload }) })
  }

  /** The user doesn't want to hear of the failed summary any more. */
  dismissFailure() {
    const { failedDir } = this.view
    if (failedDir) MeetingCardRegistry.dismissedSummaryRecoveryDir.set(this.block.cardId, failedDir)
    this.show({ ...NOTHING, isFinal: this.view.isFinal })
  }

  /** What arrives joins its meeting, unless another one has begun on the card since. */
  private async upload(uploaded: readonly Blob[], purpose?: 'archive'): Promise<MeetingGenerateResult> {
    const { cardId } = this.block
    const { notesContentText, recordStartTime } = this.block.attributes()
    const result = await uploadMeetingSound({
      cardId,
      lang: this.card.language(),
      ...(purpose ? { purpose } : { noteContent: notesContentText ?? '' }),
      sound: uploaded,
      isRecording: !(uploaded[0] instanceof File),
    })
    if (result.status !== 'success' || this.card.hasLeftOrganisation()) return result
    const { recordStartTime: current } = this.block.attributes()
    if (current === null || current === recordStartTime) addRecordings(this.block, result.downloadUrl)
    this.card.soundIsSafe(({ sound }) => sound.length > 0 && sound.every(each => uploaded.includes(each)))
    return result
  }

  private uploadFromDevice(dir: string) {
    const { docLocalId = '', accountId = '', orgId = '' } = getHostProps() ?? {}
    postRecoveryMessage({ type: 'retry', dir, cardId: this.block.cardId, docLocalId, accountId, orgId })
  }

  private fail(error: string, more: Partial<SummaryView> = {}) {
    this.show({ ...NOTHING, error, ...more })
  }

  private takeSummarySnapshot(): SummarySnapshot {
    const { summaryContent, summaryContentJSON } = this.block.attributes()
    return { summaryContent: summaryContent ?? '', summaryContentJSON }
  }

  /** An attempt that came to nothing has taken nothing away, unless somebody has written a new summary meanwhile. */
  private restoreSummary(before: SummarySnapshot) {
    const hasNew = !isEmptySummary(this.takeSummarySnapshot())
    if (!hasNew && !isEmptySummary(before)) this.block.write(before)
  }

  private show(view: SummaryView) {
    this.view = view
    this.known = this.takeSummarySnapshot()
    this.card.changed()
  }

  private noteUpload(purpose: string, source: string, sound: readonly Blob[]) {
    const totalBytes = sound.reduce((sum, { size }) => sum + size, 0)
    const fields = { purpose, source, segmentCount: sound.length, totalBytes }
    console.log('[AIMeetingNote] 触发本地录音上传', { ...fields, cardId: this.block.cardId })
    this.record('sync_upload_requested', fields)
  }

  private skip(purpose: string, source: string, reason: string) {
    this.record('sync_upload_skipped', { purpose, source, reason })
  }

  private record(stage: string, fields: Record<string, unknown>) {
    emitRecordingDiagnostic(stage, this.block.cardId, fields)
  }
}

type SummarySnapshot = Pick<ReturnType<CardBlock['attributes']>, 'summaryContentJSON'> & {
  summaryContent: string
}

const isEmptySummary = ({ summaryContent, summaryContentJSON }: SummarySnapshot) =>
  !summaryContent && !summaryContentJSON

function summaryChangedSince(now: SummarySnapshot, before: SummarySnapshot): boolean {
  return !isEmptySummary(now) && JSON.stringify(now) !== JSON.stringify(before)
}
