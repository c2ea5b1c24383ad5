import { createEmitter } from '../../../common/createEmitter.ts'
import { randomId } from '../../../common/randomId.ts'
import { beforeLeaving } from '../../editing/focus/beforeLeaving.ts'
import { hostBus } from '../../shell/bus/hostBus.ts'
import { isAiAvailable } from '../../shell/config/features.ts'
import { getHostProps, subscribeHostProps } from '../../shell/config/hostConfiguration.ts'
import { mayEditNow } from '../../shell/editRight.ts'
import { i18n, translate } from '../../shell/i18n.ts'
import { Platform } from '../../shell/platform.ts'
import { showHostToast, ToastType } from '../../shell/services/hostToast.ts'
import { reportTelemetry } from '../../shell/services/telemetry.ts'
import { claimCard, followRivals } from '../block/liveness.ts'
import { SharedStateClaim } from '../coordination/sharedState.ts'
import { tabRecordingLock } from '../coordination/tabRecordingLock.ts'
import { emitRecordingDiagnostic } from '../diagnostics.ts'
import { SETTINGS } from '../settings.ts'
import { withKnownSpeaker } from '../speakers/speakers.ts'
import { isUnderWay, MicLossKind, RecordingNoticeKind, RecordingStatus } from '../status.ts'
import { rememberedCards } from '../storage/rememberedCards.ts'
import { getTranscriptArray, TranscriptWriter } from '../transcript/cardTranscript.ts'
import { defaultTranscriptLanguage } from '../transcript/languages.ts'
import { isInterim, type TranscriptMessage, TranscriptMessageCode } from '../transcript/messages.ts'
import { onUploadOfApp } from '../upload/meetingUpload.ts'
import type { CardBlock } from './cardBlock.ts'
import { EndedRecordings } from './endedRecordings.ts'
import { HostRecording } from './hostRecording.ts'
import { type CreateRecorder, PageRecording, type StopReason } from './pageRecording.ts'
import { runRecordingPrechecks } from './prechecks.ts'
import { MeetingCardRegistry } from './registry.ts'
import { CardSummary } from './summary.ts'

declare module '../../shell/bus/hostEvents.ts' {
  interface ToHost {
    'editor.record.aiMeetingStatus': {
      status: RecordingStatus
      cardId: string
      docLocalId: string
      lang?: string
      /** Recorded seconds. */
      duration?: number
      toastType?: RecordingNoticeKind
    }
  }
}

/** What the card shows of its recording. */
export interface RecordingView {
  status: RecordingStatus
  isStarting: boolean
  notice: RecordingNoticeKind | null
  /** The live transcript is missing something at the moment. The sound is not. */
  isConnectionLost: boolean
  /** Words that the service may still change. */
  interim: readonly TranscriptMessage[]
}

const RECORDING_SLOT = 'meeting-recording'
/** After these the meeting can be gone on with: it has no end yet. */
const INTERRUPTIONS: readonly StopReason[] = ['pagehide', 'quit', 'card_closed', 'recorded_elsewhere']

/** The cards that are shown on this page, by their id. */
export const openCards = new Map<string, MeetingCardControl>()

/** Starts and ends the recordings of one card, and keeps its block and the host informed, for as long as the card is shown. */
export class MeetingCardControl {
  view: RecordingView = {
    status: RecordingStatus.IDLE,
    isStarting: false,
    notice: null,
    isConnectionLost: false,
    interim: [],
  }
  /** From its start until its end, pauses included. */
  recording: PageRecording | HostRecording | null = null
  readonly summary: CardSummary
  readonly isDelegated = Platform.isApp()

  private readonly changes = createEmitter()
  private readonly writer = new TranscriptWriter(() => this.transcript(false))
  private readonly otherTabs = new SharedStateClaim(RECORDING_SLOT, randomId())
  /** The start or resumption that is under way; an end takes it away. */
  private starting: object | null = null
  /** Settles when the last recording is stored, and the last start has cleaned up after itself. */
  private idle: Promise<unknown> = Promise.resolve()
  private readonly ended = new EndedRecordings({
    recording: () => this.recording,
    endForQuit: () => this.end('quit'),
    upload: isTranscriptComplete =>
      isTranscriptComplete ? this.summary.uploadArchive() : this.summary.syncAndGenerate(false),
  })
  private pendingNotice: RecordingNoticeKind | undefined
  private lastStartRecord = Number.NEGATIVE_INFINITY
  /** Set when the user leaves the organisation: until the next recording, nothing more is written or uploaded. */
  private hasLeftOrganisation = false
  private endClaims: (() => void)[] = []
  private readonly ends: (() => void)[]

  constructor(
    readonly block: CardBlock,
    private readonly createRecorder?: CreateRecorder,
  ) {
    const { cardId } = block
    this.summary = new CardSummary(block, {
      changed: () => this.notify(),
      hasLeftOrganisation: () => this.hasLeftOrganisation,
      isRecording: () => this.recording !== null,
      language: () => this.language,
      soundInMemory: () => this.ended.sound,
      soundIsSafe: isSafe => this.ended.forget(isSafe),
    })
    this.ends = [
      subscribeHostProps((now, before) => {
        const hasChanged = before?.orgId && now && now.orgId !== before.orgId
        if (hasChanged && !this.canPreserveRecording()) void this.handleStop('permission_revoked')
      }),
      // Afterwards nobody else would hear that the recording has ended.
      beforeLeaving.subscribe(what => {
        if (!this.isDelegated) void this.end(what === 'page ends' ? 'pagehide' : 'card_closed')
      }),
    ]
    if (cardId) openCards.set(cardId, this)
    if (cardId && this.isDelegated)
      this.ends.push(
        onUploadOfApp(result => {
          if (result.cardId === cardId) this.summary.handleUploadOfApp(result)
        }),
      )
  }

  subscribe = this.changes.subscribe

  /** The card is gone, or the memo is being closed. What was recorded is kept and uploaded. */
  dispose() {
    const { cardId } = this.block
    if (openCards.get(cardId) === this) openCards.delete(cardId)
    const isDeleted = this.block.isDeleted()
    // Whoever records may be reading elsewhere in the memo.
    if (isDeleted && this.isRecording) showHostToast(translate('memo.meeting.card.deleted'), ToastType.ERROR)
    // The host goes on without this page, unless the card itself is gone.
    if (!this.isDelegated || isDeleted) void this.end('card_closed')
    this.starting = null
    for (const end of this.ends.splice(0)) end()
    this.releaseClaims()
    this.otherTabs.dispose()
    this.summary.dispose()
  }

  /** The shared sentences of the card. */
  transcript(migrateOnly = true) {
    const { cardId, document } = this.block
    return getTranscriptArray(document, cardId, this.block.attributes().transcriptContent, migrateOnly)
  }

  /** The language in which the transcript is written. */
  get language(): string {
    return this.block.attributes().lang || defaultTranscriptLanguage(i18n.language)
  }

  setLanguage(lang: string) {
    this.block.write({ lang })
    this.followBlock()
  }

  /** Call it when others may have changed the language or the status in the block. */
  followBlock() {
    const { recording } = this
    if (recording instanceof PageRecording) recording.setLanguage(this.language)
    // They have taken this client for gone while it was offline.
    if (recording && isUnderWay(recording.status) && !isUnderWay(this.block.attributes().recordingStatus))
      this.block.write({ recordingStatus: recording.status, recordEndTime: null })
  }

  /** Starts a recording. Answers whether it runs. */
  async handleStart(): Promise<boolean> {
    if (!isAiAvailable() || this.starting) return false
    if (!this.block.cardId) {
      const cardId = randomId()
      MeetingCardRegistry.pendingAutoStart.add(cardId)
      this.block.write({ cardId })
      return false
    }
    // Somebody else may record it, or have done so until their device went offline.
    if (this.recording || isUnderWay(this.block.attributes().recordingStatus))
      return this.failStart('invalid_status')
    if (this.summary.isWritingFromFile) {
      console.log('[AIMeetingNote] 上传音频生成 summary 中，忽略本次 Start')
      return this.failStart('summary_in_progress')
    }
    if (performance.now() - this.lastStartRecord >= 5000) {
      this.lastStartRecord = performance.now()
      this.record('start_requested', { resumeSegment: false })
    }
    const { idle } = this
    const start = this.whileStarting(async isWanted => {
      await idle
      return this.start(isWanted)
    })
    this.idle = start
    return (await start) ?? this.failStart('unexpected')
  }

  /** Shows that a recording is about to run. Undefined when that failed for no known reason. */
  private async whileStarting<Result>(run: (isWanted: () => boolean) => Promise<Result>) {
    const attempt = {}
    this.starting = attempt
    this.block.deselect()
    this.show({ isStarting: true, notice: null })
    try {
      return await run(() => this.starting === attempt)
    } catch (error) {
      console.error('[AIMeetingNote] 录音开启流程异常', error)
      return undefined
    } finally {
      if (this.starting === attempt) this.starting = null
      this.show({ isStarting: this.starting !== null })
      if (!this.isRecording) this.releaseClaims()
    }
  }

  private async start(isWanted: () => boolean): Promise<boolean> {
    if (!(await this.passesPrechecks(RecordingStatus.IDLE))) return this.failStart('precheck')
    if (!isWanted()) return this.failStart('context_invalid')
    this.hasLeftOrganisation = false
    const startedAt = Date.now()
    if (this.isDelegated) {
      const recording = this.followHost()
      // The host writes into the transcript as soon as it is told to record.
      this.clearForRecording(startedAt)
      recording.start()
      return true
    }
    const recording = this.createRecording(startedAt)
    this.recording = recording
    this.claimRecording()
    const { ok, hasSystemAudio, errorName } = await recording.start().catch(error => {
      void this.end('start_failed')
      throw error
    })
    if (ok) {
      this.clearForRecording(startedAt)
      this.record('start_succeeded', { resumeSegment: false, hasSystemAudio })
      this.lastStartRecord = Number.NEGATIVE_INFINITY
      return true
    }
    if (!recording.isOver) {
      this.show({ notice: noticeFor(errorName) })
      void this.end('start_failed')
    }
    return this.failStart('recorder_start', errorName)
  }

  private createRecording(startedAt: number): PageRecording {
    const card = {
      language: () => this.language,
      changed: () => this.handleStatus(),
      onTranscript: (message: TranscriptMessage) => this.handleTranscript(message),
      dropInterim: () => this.show({ interim: [] }),
      setConnectionLost: (isConnectionLost: boolean) => this.show({ isConnectionLost }),
      onSilencePause: (kind: RecordingNoticeKind, seconds: number) => this.handleSilence(kind, seconds),
      onMicDisconnect: (kind: MicLossKind) => this.handleMicLoss(kind),
    }
    return new PageRecording(this.block, card, startedAt, this.createRecorder)
  }

  private followHost(): HostRecording {
    const recording = new HostRecording(() => this.handleStatus())
    this.recording = recording
    this.claimRecording()
    return recording
  }

  /** The recording runs, or is sure to: only now the last meeting gives way. One that has broken off is gone on with. */
  private clearForRecording(startedAt: number) {
    const { recordStartTime, recordEndTime } = this.block.attributes()
    const goesOn = recordStartTime !== null && recordEndTime === null
    this.writer.begin(goesOn)
    if (!goesOn) this.summary.forgetRecordings()
    this.summary.reset()
    this.show({ interim: [] })
    this.block.write({
      summaryContent: '',
      summaryContentJSON: null,
      recordEndTime: null,
      ...(!goesOn && {
        recordStartTime: startedAt,
        audioFiles: null,
        speakerMatchList: null,
      }),
    })
  }

  private async passesPrechecks(statusIfNot: RecordingStatus): Promise<boolean> {
    const { ok, notice, toastType } = await runRecordingPrechecks({
      cardId: this.block.cardId,
      isDelegated: this.isDelegated,
      // A recording that is under way is not given up because another one has begun meanwhile.
      isOtherCardRecording: !this.recording && this.block.isOtherCardRecording(),
      otherTab: this.recording ? null : this.otherTabs,
    })
    this.show({ notice: notice ?? null })
    if (!ok && toastType) this.tellHost(statusIfNot, toastType)
    return ok
  }

  private failStart(reason: string, errorName?: string): false {
    this.record('start_failed', { reason, ...(errorName && { errorName }) })
    return false
  }

  /** Keeps other cards and tabs from recording, and tells this device to look after the card when it comes back. */
  private claimRecording() {
    const { cardId, document } = this.block
    this.otherTabs.claim('meeting-notes')
    this.remember()
    this.endClaims = document ? [followRivals(document, cardId, () => this.giveWay())] : []
    this.ended.followRisk()
  }

  private remember(endedAt?: number) {
    const { docLocalId } = getHostProps() ?? {}
    if (docLocalId) void rememberedCards.remember({ docLocalId, cardId: this.block.cardId, endedAt })
  }

  /** Two people have started the card at once, and the other one records. What was recorded here joins that meeting. */
  private giveWay() {
    // From now on, only the other device may say that the card has stopped.
    void rememberedCards.forget(getHostProps()?.docLocalId ?? '', this.block.cardId)
    if (isUnderWay(this.view.status)) {
      this.show({ status: RecordingStatus.STOPPED })
      this.tellHost(RecordingStatus.STOPPED)
    }
    showHostToast(translate('memo.meeting.recorded.elsewhere'), ToastType.INFO)
    void this.end('recorded_elsewhere')
  }

  /** Lets others record. */
  private releaseClaims() {
    this.otherTabs.release()
    for (const end of this.endClaims.splice(0)) end()
    // The lock is the page's, and another card may be recording.
    if (![...openCards.values()].some(card => card.isRecording)) tabRecordingLock.release()
  }

  /** From the checks of a start until the end. */
  get isRecording(): boolean {
    return this.recording !== null || this.starting !== null
  }

  /** The host has gone on recording while this page was away. */
  adoptHostRecording() {
    const { recordingStatus, recordStartTime } = this.block.attributes()
    if (this.isDelegated && !this.isRecording && isUnderWay(recordingStatus))
      this.followHost().adopt(recordingStatus, recordStartTime)
  }

  /** Whether a recording may go on when the host shows another organisation. */
  canPreserveRecording(): boolean {
    const props = getHostProps()
    const isKept = props?.preserveRecordingOnCrossOrg === true
    return isKept && props.preserveRecordingCardId === this.block.cardId && mayEditNow()
  }

  handlePause() {
    this.recording?.pause()
  }

  async handleResume(): Promise<void> {
    const { recording } = this
    if (!isAiAvailable() || this.starting || recording?.status !== RecordingStatus.PAUSED) return
    if (recording instanceof HostRecording) return recording.resume()
    await this.whileStarting(async () => {
      if (!(await this.passesPrechecks(RecordingStatus.PAUSED)) || recording.isOver) return
      const { ok, errorName } = await recording.resume()
      if (ok || recording.isOver) return
      this.show({ notice: noticeFor(errorName) })
      this.failStart('recorder_start', errorName)
    })
  }

  /** Ends the meeting. The summary is written from the live transcript if that is whole, and else from the sound. */
  async handleStop(reason: StopReason = 'user_action'): Promise<void> {
    await this.end(reason)
  }

  /** Says in place of a recorder who never came back that the card isn't being recorded: anybody can go on with it then. */
  endForAbsent() {
    this.block.write({ recordingStatus: RecordingStatus.STOPPED })
  }

  /** Ends the recording for whatever reason, or cancels its start. Settles when its sound is stored. */
  private async end(reason: StopReason): Promise<void> {
    this.starting = null
    const { recording } = this
    if (!recording) return void (await this.idle)
    const isRunning = isUnderWay(recording.status)
    if (isRunning && !INTERRUPTIONS.includes(reason)) {
      const recordEndTime = Date.now()
      this.block.write({ recordEndTime, summaryContent: '', summaryContentJSON: null })
      // Without a connection, the page may be gone before the server hears of it.
      this.remember(recordEndTime)
    }
    this.writeLastWords()
    const stored = recording.end(reason)
    this.recording = null
    this.show({ interim: [], isConnectionLost: false, ...(isRunning && { notice: null }) })
    this.releaseClaims()
    this.idle = Promise.all([this.idle, stored])
    if (recording instanceof PageRecording && isRunning) this.ended.add(recording)
    await stored
    if (recording instanceof PageRecording && recording.isAtRisk) void this.ended.uploadFromMemory()
    this.ended.followRisk()
  }

  private handleSilence(kind: RecordingNoticeKind, elapsedSeconds: number) {
    const isNoSpeech = kind === RecordingNoticeKind.NO_SPEECH_PAUSED
    const thresholdSeconds = SETTINGS.autoPause / 1000
    const minutes = `${thresholdSeconds / 60}分钟`
    console.log(
      isNoSpeech
        ? `[AIMeetingNote] 有声但${minutes}未识别到语音内容，自动暂停录音`
        : `[AIMeetingNote] 持续静音${minutes}，自动暂停录音`,
    )
    this.noteBeforePause(kind)
    this.handlePause()
    this.report('AIMeetingRecordingAutoPaused', 'AI Meeting recording auto-paused', {
      reason: isNoSpeech ? 'no_speech' : 'silence',
      thresholdSeconds,
      elapsedSeconds,
    })
  }

  private handleMicLoss(kind: MicLossKind) {
    console.warn('[AIMeetingNote] 麦克风丢失，暂停录音', kind)
    this.noteBeforePause(
      kind === MicLossKind.INTERRUPTED
        ? RecordingNoticeKind.MIC_INTERRUPTED
        : RecordingNoticeKind.MIC_DISCONNECTED,
    )
    this.report('AIMeetingRecordingMicDisconnected', 'AI Meeting recording paused after microphone loss', {
      reason: kind,
    })
  }

  /** The host hears why with the pause itself. */
  private noteBeforePause(notice: RecordingNoticeKind) {
    this.pendingNotice = notice
    this.show({ notice })
  }

  private handleTranscript(heard: TranscriptMessage) {
    const message = withKnownSpeaker(heard, this.writer.sentences)
    if (isInterim(message)) return this.show({ interim: [message] })
    this.show({ interim: [] })
    if (message.text?.trim()) this.writer.append(message)
  }

  private writeLastWords() {
    const [last] = this.view.interim.slice(-1)
    if (last?.text?.trim()) this.writer.append({ ...last, code: TranscriptMessageCode.SENTENCE })
    this.writer.rescue()
  }

  /** Writes what the own recorder does into the block, and tells the host. Other clients write nothing. */
  private handleStatus() {
    const { status, duration } = this.recording ?? {}
    // A start that fails changes nothing.
    if (!status || status === this.view.status || status === RecordingStatus.ERROR) return
    const { cardId, document } = this.block
    const hasBegun = isUnderWay(status) && !isUnderWay(this.view.status)
    this.show({ status })
    if (!this.hasLeftOrganisation && this.block.attributes().recordingStatus !== status) {
      this.tellHost(status, this.pendingNotice)
      this.pendingNotice = undefined
      this.record('recording_state', { status, durationSeconds: duration })
      this.block.write({ recordingStatus: status })
    }
    // Others give way only to whoever has written the status.
    if (document && hasBegun) this.endClaims.push(claimCard(document, cardId))
  }

  private tellHost(status: RecordingStatus, toastType?: RecordingNoticeKind) {
    hostBus.emit('editor.record.aiMeetingStatus', {
      status,
      cardId: this.block.cardId,
      docLocalId: getHostProps()?.docLocalId ?? '',
      lang: this.language,
      duration: this.recording?.duration ?? 0,
      ...(toastType && { toastType }),
    })
  }

  /** The host's buttons. "ABORTED": the user leaves the organisation, and the recording must not stay on the device. */
  applyHostRecordingStatus(desired: unknown) {
    if (desired === 'ABORTED') return void this.abort()
    if (desired === RecordingStatus.RECORDING) {
      if (this.recording) void this.handleResume()
      else if (this.block.isEditable()) void this.handleStart()
    } else if (desired === RecordingStatus.PAUSED) this.handlePause()
    else if (desired === RecordingStatus.STOPPED || desired === RecordingStatus.IDLE)
      void this.handleStop('host_command')
  }

  private async abort() {
    const isPending = this.isRecording || this.summary.isUploading || !this.ended.isEmpty
    if (!isPending && !this.hasLeftOrganisation) return
    this.hasLeftOrganisation = true
    this.summary.abandon()
    const left = this.ended.take()
    try {
      await this.end('organisation_left')
      for (const recording of left) await recording.discard()
      this.ended.followRisk()
      if (!this.hasLeftOrganisation) return
      const { cardId } = this.block
      if (this.block.attributes().recordingStatus !== RecordingStatus.STOPPED)
        this.block.write({ recordingStatus: RecordingStatus.STOPPED })
      const docLocalId = getHostProps()?.docLocalId ?? ''
      const report = { status: RecordingStatus.STOPPED, cardId, docLocalId, duration: 0 }
      hostBus.emit('editor.record.aiMeetingStatus', report)
    } catch (error) {
      console.error('[AIMeetingNote] discard before organization exit failed', error)
    }
  }

  /** The user has read what the card says of its trouble. */
  dismissNotice() {
    if (this.view.notice) this.show({ notice: null })
    else this.summary.dismissFailure()
  }

  private show(change: Partial<RecordingView>) {
    const isChanged = Object.entries(change).some(
      ([field, value]) => this.view[field as keyof RecordingView] !== value,
    )
    if (!isChanged) return
    this.view = { ...this.view, ...change }
    this.notify()
  }

  private notify() {
    this.changes.emit()
  }

  private record(stage: string, fields: Record<string, unknown> = {}) {
    emitRecordingDiagnostic(stage, this.block.cardId, fields)
  }

  private report(type: string, errmsg: string, extra: Record<string, unknown>) {
    reportTelemetry({
      category: 'editor',
      type,
      scene: 'ai-meeting-recording',
      severity: 'warning',
      errmsg,
      extra: { cardId: this.block.cardId, ...extra },
    })
  }
}

function noticeFor(errorName: string | undefined): RecordingNoticeKind {
  if (errorName === 'NotAllowedError') return RecordingNoticeKind.MIC_PERMISSION_DENIED
  if (errorName === 'NotFoundError') return RecordingNoticeKind.MIC_UNAVAILABLE
  // Another program may be using it.
  return RecordingNoticeKind.MIC_PERMISSION_ERROR
}
