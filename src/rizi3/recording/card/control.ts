import { randomId } from '../../../common/randomId.ts'
import { hostBus } from '../../shell/bus/hostBus.ts'
import { isAiAvailable } from '../../shell/config/features.ts'
import { getHostProps, subscribeHostProps } from '../../shell/config/hostConfiguration.ts'
import { mayEditNow } from '../../shell/editRight.ts'
import { i18n, translate } from '../../shell/i18n.ts'
import { Platform } from '../../shell/platform.ts'
import { showHostToast, ToastType } from '../../shell/services/hostToast.ts'
import { reportTelemetry } from '../../shell/services/telemetry.ts'
import { AudioRecorder } from '../audio/recorder.ts'
import { claimCard } from '../block/liveness.ts'
import { registerQuitHandshake } from '../coordination/quitHandshake.ts'
import { SharedStateClaim } from '../coordination/sharedState.ts'
import { tabRecordingLock } from '../coordination/tabRecordingLock.ts'
import { emitRecordingDiagnostic } from '../diagnostics.ts'
import { SETTINGS } from '../settings.ts'
import { isUnderWay, MicLossKind, RecordingNoticeKind, RecordingStatus } from '../status.ts'
import { currentRecordingOwner } from '../storage/localRecordings.ts'
import { LocalRecordingSession } from '../storage/recordingSession.ts'
import { rememberedCards } from '../storage/rememberedCards.ts'
import { getTranscriptArray, readSentences, TranscriptWriter } from '../transcript/cardTranscript.ts'
import { createLanguageSync, type LanguageSync } from '../transcript/languageSync.ts'
import { defaultTranscriptLanguage } from '../transcript/languages.ts'
import {
  dropMeetingSocket,
  endMeetingSocket,
  isMeetingSocketOpen,
  onTranscriptMessage,
} from '../transcript/meetingSocket.ts'
import { isInterim, type TranscriptMessage, TranscriptMessageCode } from '../transcript/messages.ts'
import { TranscriptConnection } from '../transcript/transcriptConnection.ts'
import { createTranscriptWatchdog } from '../transcript/transcriptWatchdog.ts'
import { onUploadOfApp } from '../upload/meetingUpload.ts'
import type { CardBlock } from './cardBlock.ts'
import { HostRecorder } from './hostRecorder.ts'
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

type StopReason = 'user_action' | 'permission_revoked' | 'host_command' | 'pagehide' | 'quit'

/** The recorder of this page, or the host's. */
type Recorder = AudioRecorder | HostRecorder

const RECORDING_SLOT = 'meeting-recording'

/** The cards that are shown on this page, by their id. */
export const openCards = new Map<string, MeetingCardControl>()

/**
 * Records one meeting: keeps its sound on the device, has it written down as people speak, and ends with a summary. One
 * object for each card on the page, for as long as the card is shown.
 */
export class MeetingCardControl {
  view: RecordingView = {
    status: RecordingStatus.IDLE,
    isStarting: false,
    notice: null,
    isConnectionLost: false,
    interim: [],
  }
  readonly recorder: Recorder
  readonly summary: CardSummary
  readonly isDelegated = Platform.isApp()

  private readonly listeners = new Set<() => void>()
  private readonly connection: TranscriptConnection
  private readonly writer: TranscriptWriter
  private readonly watchdog = createTranscriptWatchdog({
    isRecording: () => this.recorder.status === RecordingStatus.RECORDING,
    isConnected: isMeetingSocketOpen,
    isPaused: () => this.recorder.status === RecordingStatus.PAUSED,
    emit: (stage, fields) => this.record(stage, fields),
  })
  private readonly otherTabs = new SharedStateClaim(RECORDING_SLOT, randomId())
  private languageSync: LanguageSync | null = null

  /** Rises with every start and stop: what was waited for across one of them no longer counts. */
  private session = 0
  /** From the checks of a start until the stop, pauses included. */
  private isActive = false
  /** The start that is under way; a stop takes it away. */
  private starting: object | null = null
  /** Settles when the last start has run or cleaned up after itself. */
  private started: Promise<unknown> = Promise.resolve()
  /** Settles when the last recording is stored. */
  private finishing: Promise<void> = Promise.resolve()
  private local: LocalRecordingSession | null = null
  /** Recordings that have ended and aren't uploaded yet. */
  private unsaved: { sound: Blob[]; local: LocalRecordingSession | null }[] = []
  /** Settles when this page has uploaded what the device couldn't keep. */
  private uploaded: Promise<void> = Promise.resolve()
  private isMicrophoneLost = false
  private pendingNotice: RecordingNoticeKind | undefined
  /** The texts of this connection so far. */
  private texts = 0
  private lastStartRecord = Number.NEGATIVE_INFINITY
  /** Set when the user leaves the organisation: until the next recording, nothing more is written or uploaded. */
  private hasLeftOrganisation = false
  private endClaims: (() => void)[] = []
  private readonly ends: (() => void)[]

  constructor(
    readonly block: CardBlock,
    createRecorder?: (options: ConstructorParameters<typeof AudioRecorder>[0]) => AudioRecorder,
  ) {
    const options = {
      onChange: () => this.handleStatus(),
      onFrame: (samples: Int16Array<ArrayBuffer>) => {
        this.watchdog.noteFrame(samples, this.connection.sendFrame(samples))
      },
      onSilencePause: (kind: RecordingNoticeKind, seconds: number) => this.handleSilence(kind, seconds),
      onMicDisconnect: (kind: MicLossKind) => this.handleMicLoss(kind),
      transcriptProgress: () => (isMeetingSocketOpen() && this.texts ? this.texts : undefined),
      onCaptureEvent: ({ kind, ...fields }: { kind: string }) => this.record(kind, fields),
    }
    this.recorder = this.isDelegated
      ? new HostRecorder(options.onChange)
      : (createRecorder?.(options) ?? new AudioRecorder(options))
    const { cardId, document } = block
    this.connection = new TranscriptConnection({
      cardId,
      reports: { scene: 'transcript-reconnect', prefix: 'Transcript' },
      handshakeLimit: 8000,
      docLocalId: getHostProps()?.docLocalId ?? '',
      session: () => this.session,
      isActive: () => this.isActive,
      elapsedSeconds: () => this.recorder.duration,
      connectLanguage: () => this.languageSync?.getConnectLang() || this.language,
      sentences: () => readSentences(document, cardId, null),
      onConnected: () => {
        this.texts = 0
        this.watchdog.onConnected()
        this.languageSync?.onConnected()
      },
      setConnectionLost: isConnectionLost => this.show({ isConnectionLost }),
      record: (stage, fields) => this.record(stage, fields),
    })
    this.writer = new TranscriptWriter(() => this.transcript(false))
    this.summary = new CardSummary(block, {
      changed: () => this.notify(),
      hasLeftOrganisation: () => this.hasLeftOrganisation,
      isRecording: () => isUnderWay(this.recorder.status),
      language: () => this.language,
      soundInMemory: () => this.unsaved.flatMap(({ sound }) => sound),
      soundIsSafe: isSafe => this.forgetSound(isSafe),
    })
    this.ends = [
      onTranscriptMessage(message => this.handleTranscript(message)),
      subscribeHostProps((now, before) => {
        const hasChanged = before?.orgId && now && now.orgId !== before.orgId
        if (hasChanged && this.isActive && !this.canPreserveRecording())
          void this.handleStop('permission_revoked')
      }),
      listenToPage('pagehide', () => this.stopAtOnce(), true),
      listenToPage('beforeunload', event => {
        if (!this.isDelegated && isUnderWay(this.recorder.status)) event.preventDefault()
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

  subscribe = (listener: () => void): (() => void) => {
    this.listeners.add(listener)
    return () => void this.listeners.delete(listener)
  }

  /** The card is gone, or the memo is being closed. What was recorded is kept and uploaded. */
  dispose() {
    const { cardId } = this.block
    if (openCards.get(cardId) === this) openCards.delete(cardId)
    this.starting = null
    // The host goes on without this page, unless the card itself is gone.
    if (this.isActive && (!this.isDelegated || this.block.isDeleted())) void this.stopCapture('pagehide')
    for (const end of this.ends.splice(0)) end()
    this.endRecordingSession()
    this.connection.dispose()
    this.languageSync?.dispose()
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
    this.followLanguage()
  }

  /** Call it when the language in the block has changed: everybody in the memo may choose it. */
  followLanguage() {
    if (this.isActive) this.languageSync?.request(this.language)
  }

  /** Starts a recording, or goes on with one whose microphone was lost. Answers whether it runs. */
  async handleStart(): Promise<boolean> {
    if (!isAiAvailable() || this.starting) return false
    if (!this.block.cardId) {
      const cardId = randomId()
      MeetingCardRegistry.pendingAutoStart.add(cardId)
      this.block.write({ cardId })
      return false
    }
    const { status } = this.recorder
    // Somebody else records it, or did until their device went offline.
    const isOfOthers = !this.isActive && isUnderWay(this.block.attributes().recordingStatus)
    if (status === RecordingStatus.RECORDING || isOfOthers) return this.failStart('invalid_status')
    if (this.summary.isWritingFromFile) {
      console.log('[AIMeetingNote] 上传音频生成 summary 中，忽略本次 Start')
      return this.failStart('summary_in_progress')
    }
    const resumeSegment = status === RecordingStatus.PAUSED
    if (performance.now() - this.lastStartRecord >= 5000) {
      this.lastStartRecord = performance.now()
      this.record('start_requested', { resumeSegment })
    }
    const attempt = {}
    this.starting = attempt
    this.show({ isStarting: true, notice: null })
    try {
      await this.started
      await this.finishing
      const start = this.start(resumeSegment, () => this.starting === attempt)
      this.started = start.catch(() => {})
      return await start
    } catch (error) {
      console.error('[AIMeetingNote] 录音开启流程异常', error)
      return this.failStart('unexpected')
    } finally {
      if (this.starting === attempt) this.starting = null
      this.show({ isStarting: this.starting !== null })
      if (!isUnderWay(this.recorder.status) && !this.starting) this.endRecordingSession()
    }
  }

  private async start(resumeSegment: boolean, isWanted: () => boolean): Promise<boolean> {
    if (!(await this.passesPrechecks(resumeSegment ? RecordingStatus.PAUSED : RecordingStatus.IDLE)))
      return this.failStart('precheck')
    if (!isWanted()) return this.failStart('context_invalid')
    if (!resumeSegment) this.beginRecordingSession()
    this.session++
    if (this.recorder instanceof HostRecorder) {
      this.recorder.start()
      this.clearForRecording(Date.now())
      return true
    }

    const startedAt = Date.now()
    if (!resumeSegment) {
      this.connection.resetTranscriptConnection()
      this.watchdog.reset()
      this.languageSync?.dispose()
      this.languageSync = this.createLanguageSwitch()
      this.local = this.createLocalSession(startedAt)
    }
    await this.connect(resumeSegment ? 'resume-connect-failed' : 'initial-connect-failed')
    const result = isWanted()
      ? await this.recorder.start(this.local, resumeSegment)
      : { ok: false, hasSystemAudio: false, errorName: 'AbortError' }
    if (result.ok && isWanted()) {
      this.isMicrophoneLost = false
      if (!resumeSegment) this.clearForRecording(startedAt)
      this.record('start_succeeded', { resumeSegment, hasSystemAudio: result.hasSystemAudio })
      this.lastStartRecord = Number.NEGATIVE_INFINITY
      return true
    }
    if (result.ok) await this.recorder.stop()
    this.session++
    if (resumeSegment) dropMeetingSocket()
    else {
      endMeetingSocket()
      this.connection.resetTranscriptConnection()
      void this.local?.discard()
      this.local = null
    }
    if (isWanted()) this.show({ notice: noticeFor(result.errorName) })
    return this.failStart('recorder_start', result.errorName)
  }

  /** Connects the live transcript, or lets it follow: on a slow network, nobody's first words wait for it. */
  private async connect(reason: Parameters<TranscriptConnection['open']>[0]) {
    const { session } = this
    const connected = this.connection.open(reason).then(isConnected => {
      if (session === this.session)
        this.record(isConnected ? 'socket_connected' : 'socket_initial_connect_failed')
    })
    await Promise.race([connected, new Promise(resolve => setTimeout(resolve, SETTINGS.transcriptHeadStart))])
  }

  /** The recording runs: only now the last meeting gives way. One that has broken off is gone on with. */
  private clearForRecording(startedAt: number) {
    const { recordStartTime, recordEndTime } = this.block.attributes()
    const goesOn = recordStartTime !== null && recordEndTime === null
    this.hasLeftOrganisation = false
    if (!this.isDelegated) this.writer.begin(goesOn)
    if (!goesOn) this.summary.forgetRecordings()
    this.summary.reset()
    this.show({ interim: [] })
    this.block.write({
      summaryContent: '',
      summaryContentJSON: null,
      recordEndTime: null,
      ...(!goesOn && { recordStartTime: startedAt, audioFiles: null, speakerMatchList: null }),
    })
  }

  private async passesPrechecks(statusIfNot: RecordingStatus): Promise<boolean> {
    const { ok, notice, toastType } = await runRecordingPrechecks({
      cardId: this.block.cardId,
      isDelegated: this.isDelegated,
      // A recording that is under way is not given up because another one has begun meanwhile.
      isOtherCardRecording: !this.isActive && this.block.isOtherCardRecording(),
      otherTab: this.isActive ? null : this.otherTabs,
    })
    this.show({ notice: notice ?? null })
    if (!ok && toastType) this.tellHost(statusIfNot, toastType)
    return ok
  }

  private failStart(reason: string, errorName?: string): false {
    this.record('start_failed', { reason, ...(errorName && { errorName }) })
    return false
  }

  private createLanguageSwitch(): LanguageSync {
    return createLanguageSync({
      initialLang: this.language,
      onApplied: (_, details) => {
        this.show({ interim: [] })
        this.record('language_switch', { outcome: 'applied', ...details })
      },
      onFailed: (_, details) => {
        this.record('language_switch', { outcome: 'failed', ...details })
        // A new connection begins in the new language.
        if (details.reason !== 'disconnected')
          showHostToast(translate('memo.meeting.transcript.language.failed'), ToastType.ERROR)
      },
    })
  }

  private createLocalSession(startedAt: number): LocalRecordingSession | null {
    const owner = currentRecordingOwner()
    if (!owner) return null
    const isKnown = Object.values(owner).every(Boolean)
    const noteContent = this.block.attributes().notesContentText ?? ''
    const { cardId } = this.block
    const recovery = isKnown ? { ...owner, cardId, lang: this.language, noteContent } : null
    return new LocalRecordingSession(cardId, startedAt, recovery, owner)
  }

  /** Tells everybody that this client records the card, and this device to look after it when it comes back. */
  private beginRecordingSession() {
    const { cardId, document } = this.block
    this.isActive = true
    this.otherTabs.claim('meeting-notes')
    const { docLocalId } = getHostProps() ?? {}
    if (docLocalId) void rememberedCards.remember(docLocalId, cardId)
    this.endClaims = document ? [claimCard(document, cardId)] : []
    if (this.isDelegated) return
    const letQuit = registerQuitHandshake(() => this.stopForQuit())
    this.endClaims.push(() => void this.untilSaved().then(letQuit, letQuit))
  }

  /** Lets others record. */
  private endRecordingSession() {
    this.isActive = false
    this.otherTabs.release()
    for (const end of this.endClaims.splice(0)) end()
    // The lock is the page's, and another card may be recording.
    if (![...openCards.values()].some(card => card.isRecording)) tabRecordingLock.release()
  }

  get isRecording(): boolean {
    return this.isActive || this.starting !== null
  }

  /** The host has gone on recording while this page was away. */
  adoptHostRecording() {
    const { recordingStatus, recordStartTime } = this.block.attributes()
    if (!(this.recorder instanceof HostRecorder) || this.isActive || !isUnderWay(recordingStatus)) return
    this.beginRecordingSession()
    this.recorder.adopt(recordingStatus, recordStartTime)
  }

  /** Whether a recording may go on when the host shows another organisation. */
  canPreserveRecording(): boolean {
    const props = getHostProps()
    const isKept = props?.preserveRecordingOnCrossOrg === true
    return isKept && props.preserveRecordingCardId === this.block.cardId && mayEditNow()
  }

  handlePause() {
    this.recorder.pause()
  }

  async handleResume(): Promise<void> {
    if (!isAiAvailable() || this.recorder.status !== RecordingStatus.PAUSED) return
    if (this.recorder instanceof HostRecorder) return void this.recorder.resume()
    if (this.isMicrophoneLost) return void (await this.handleStart())
    const { session } = this
    if (!(await this.passesPrechecks(RecordingStatus.PAUSED)) || session !== this.session) return
    void this.connection.open('resume-connect-failed')
    // The microphone may have gone during the pause.
    if (!this.recorder.resume()) await this.handleStart()
  }

  /** Ends the meeting. The summary is written from the live transcript if that is whole, and else from the sound. */
  async handleStop(reason: StopReason = 'user_action'): Promise<void> {
    this.starting = null
    if (!isUnderWay(this.recorder.status)) return
    this.block.write({ recordEndTime: Date.now(), summaryContent: '', summaryContentJSON: null })
    await this.stopCapture(reason)
  }

  private async stopForQuit() {
    void this.stopCapture('quit')
    await this.untilSaved()
  }

  /** Settles when the recording that is being stopped lies on the device, or else with the host. */
  private async untilSaved() {
    await null
    await this.finishing
    await this.uploaded
  }

  /** Ends the recording for whatever reason; settles when its sound is stored. */
  private stopCapture(reason: StopReason): Promise<void> {
    this.starting = null
    if (!this.isActive) return this.finishing
    const { status, duration } = this.recorder
    const isComplete = !this.isDelegated && this.settleTranscript()
    this.record('stop_requested', {
      stopReason: reason,
      phaseBeforeStop: status,
      durationSeconds: duration,
      shouldGenerate: isComplete,
      hasPendingRecovery: this.local?.isRecoverable ?? false,
    })
    this.endRecordingSession()
    this.finishing = this.finish(isComplete, reason)
    return this.finishing
  }

  private async finish(isComplete: boolean, reason: StopReason) {
    const { local, recorder } = this
    await recorder.stop()
    if (recorder instanceof HostRecorder) return
    this.record('capture_finalized', { stopReason: reason, completeReceived: true })
    const sound = recorder.getRecordingData()
    recorder.clearRecordingData()
    this.local = null
    if (sound.length && !this.hasLeftOrganisation) this.unsaved.push({ sound, local })
    local?.markRecordingPending(isComplete, this.block.attributes().notesContentText ?? '')
    await local?.end()
    // What lies on the device whole is uploaded from there, by whichever page gets to it.
    if (local?.isRecoverable || this.hasLeftOrganisation) return
    this.uploaded = isComplete ? this.summary.uploadArchive() : this.summary.syncAndGenerate(false)
  }

  /** The last words, and whether the live transcript can stand for the whole meeting. */
  private settleTranscript(): boolean {
    const [last] = this.view.interim.slice(-1)
    if (last?.text?.trim()) this.writer.append({ ...last, code: TranscriptMessageCode.SENTENCE })
    this.writer.rescue()
    this.show({ interim: [], isConnectionLost: false, notice: null })
    this.session++
    this.watchdog.stop()
    const isComplete = this.connection.finish()
    endMeetingSocket(isComplete)
    this.connection.resetTranscriptConnection()
    return isComplete
  }

  /** The page is going away, and waits for nothing. The meeting may go on: it has no end yet. */
  private stopAtOnce() {
    if (!this.isActive || this.isDelegated) return
    const isComplete = this.settleTranscript()
    this.local?.markRecordingPending(isComplete, this.block.attributes().notesContentText ?? '')
    this.local?.endAtOnce()
    this.block.write({ recordingStatus: RecordingStatus.STOPPED })
    void this.recorder.stop()
    this.endRecordingSession()
  }

  private forgetSound(isSafe: (sound: readonly Blob[], dir?: string) => boolean) {
    const safe = this.unsaved.filter(({ sound, local }) => isSafe(sound, local?.dir))
    this.unsaved = this.unsaved.filter(each => !safe.includes(each))
    for (const { local } of safe) if (local && !local.isRecoverable) void local.discard()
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
    this.pendingNotice = kind
    this.show({ notice: kind })
    this.handlePause()
    this.report('AIMeetingRecordingAutoPaused', 'AI Meeting recording auto-paused', {
      reason: isNoSpeech ? 'no_speech' : 'silence',
      thresholdSeconds,
      elapsedSeconds,
    })
  }

  private handleMicLoss(kind: MicLossKind) {
    console.warn('[AIMeetingNote] 麦克风丢失，暂停录音', kind)
    this.isMicrophoneLost = true
    this.show({
      notice:
        kind === MicLossKind.INTERRUPTED
          ? RecordingNoticeKind.MIC_INTERRUPTED
          : RecordingNoticeKind.MIC_DISCONNECTED,
    })
    this.tellHost(RecordingStatus.PAUSED, this.view.notice!)
    dropMeetingSocket()
    this.report('AIMeetingRecordingMicDisconnected', 'AI Meeting recording paused after microphone loss', {
      reason: kind,
    })
  }

  private handleTranscript(message: TranscriptMessage) {
    if (!this.isActive) return
    this.texts++
    this.watchdog.onTranscript(message.text)
    if (isInterim(message)) return this.show({ interim: [message] })
    this.show({ interim: [] })
    if (message.text?.trim()) this.writer.append(message)
  }

  /** Writes what the own recorder does into the block, and tells the host. Other clients write nothing. */
  private handleStatus() {
    const { status, duration } = this.recorder
    const isChanged = status !== this.view.status
    this.show({ status })
    if (!isChanged || this.hasLeftOrganisation) return
    const reported = status === RecordingStatus.ERROR ? RecordingStatus.IDLE : status
    this.tellHost(reported, this.pendingNotice)
    this.pendingNotice = undefined
    this.record('recording_state', { status: reported, durationSeconds: duration })
    if (this.block.attributes().recordingStatus !== reported) this.block.write({ recordingStatus: reported })
  }

  private tellHost(status: RecordingStatus, toastType?: RecordingNoticeKind) {
    hostBus.emit('editor.record.aiMeetingStatus', {
      status,
      cardId: this.block.cardId,
      docLocalId: getHostProps()?.docLocalId ?? '',
      lang: this.language,
      duration: this.recorder.duration,
      ...(toastType && { toastType }),
    })
  }

  /** The host's buttons. "ABORTED": the user leaves the organisation, and the recording must not stay on the device. */
  applyHostRecordingStatus(desired: unknown) {
    const { status } = this.recorder
    const isUnderWayNow = isUnderWay(status)
    if (desired === 'ABORTED') return void this.abort()
    if (desired === RecordingStatus.RECORDING) {
      if (status === RecordingStatus.PAUSED) void this.handleResume()
      else if (!isUnderWayNow && this.block.isEditable()) void this.handleStart()
    } else if (desired === RecordingStatus.PAUSED) this.handlePause()
    else if (desired === RecordingStatus.STOPPED || desired === RecordingStatus.IDLE)
      void this.handleStop('host_command')
  }

  private async abort() {
    const { local } = this
    const isPending = this.isRecording || this.summary.isUploading || this.unsaved.length > 0
    if (!isPending && !this.hasLeftOrganisation) return
    this.hasLeftOrganisation = true
    this.starting = null
    this.summary.abandon()
    try {
      if (this.isActive) {
        if (!this.isDelegated) this.settleTranscript()
        this.endRecordingSession()
        await this.recorder.stop()
      }
      await this.finishing
      await local?.discard()
      for (const each of this.unsaved.splice(0)) await each.local?.discard()
      this.local = null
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
    for (const listener of [...this.listeners]) listener()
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

function noticeFor(errorName: string | undefined): RecordingNoticeKind | null {
  if (errorName === 'AbortError') return null
  if (errorName === 'NotAllowedError') return RecordingNoticeKind.MIC_PERMISSION_DENIED
  return RecordingNoticeKind.MIC_UNAVAILABLE
}

function listenToPage<Name extends keyof WindowEventMap>(
  name: Name,
  listener: (event: WindowEventMap[Name]) => void,
  capture = false,
): () => void {
  globalThis.addEventListener?.(name, listener as EventListener, capture)
  return () => globalThis.removeEventListener?.(name, listener as EventListener, capture)
}
