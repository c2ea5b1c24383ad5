import { getHostProps } from '../../shell/config/hostConfiguration.ts'
import { translate } from '../../shell/i18n.ts'
import { showHostToast, ToastType } from '../../shell/services/hostToast.ts'
import { AudioRecorder, type RecorderOptions, type RecorderStart } from '../audio/recorder.ts'
import { emitRecordingDiagnostic } from '../diagnostics.ts'
import { SETTINGS } from '../settings.ts'
import { isUnderWay, RecordingStatus } from '../status.ts'
import { currentRecordingOwner } from '../storage/localRecordings.ts'
import { LocalRecordingSession } from '../storage/recordingSession.ts'
import { readSentences } from '../transcript/cardTranscript.ts'
import { createLanguageSync, type LanguageSync } from '../transcript/languageSync.ts'
import {
  dropMeetingSocket,
  endMeetingSocket,
  isMeetingSocketOpen,
  onTranscriptMessage,
} from '../transcript/meetingSocket.ts'
import type { TranscriptMessage } from '../transcript/messages.ts'
import { TranscriptConnection } from '../transcript/transcriptConnection.ts'
import { createTranscriptWatchdog } from '../transcript/transcriptWatchdog.ts'
import type { CardBlock } from './cardBlock.ts'

/** Why a recording ends. Only the user and the host end a meeting with it: after the others it can be gone on with. */
export type StopReason =
  | 'user_action'
  | 'permission_revoked'
  | 'host_command'
  /** The page is going away, and waits for nothing. */
  | 'pagehide'
  | 'quit'
  | 'card_closed'
  /** Somebody else records the same card. */
  | 'recorded_elsewhere'
  | 'start_failed'
  /** The recording must not stay on the device. */
  | 'organisation_left'

/** What the card makes of its recording. */
interface RecordedCard extends Pick<RecorderOptions, 'onSilencePause' | 'onMicDisconnect'> {
  language(): string
  changed(): void
  onTranscript(message: TranscriptMessage): void
  /** The service writes in another language now: what it may still change is outdated. */
  dropInterim(): void
  setConnectionLost(isLost: boolean): void
}

export type CreateRecorder = (options: RecorderOptions) => AudioRecorder

const CANCELLED: RecorderStart = { ok: false, errorName: 'AbortError' }

/** One recording that this page makes, with its copy on the device and its live transcript. All of it ends together. */
export class PageRecording {
  isOver = false
  /** Whether the live transcript can stand for the whole recording. Known at the end. */
  isTranscriptComplete = false
  /** What was recorded, once it has ended, where the device lacks some of it. */
  sound: readonly Blob[] = []
  /** Whether it can be lost with this page. */
  isAtRisk = true

  private readonly recorder: AudioRecorder
  private readonly local: LocalRecordingSession | null
  private readonly connection: TranscriptConnection
  private readonly watchdog = createTranscriptWatchdog({
    isRecording: () => this.status === RecordingStatus.RECORDING,
    isConnected: isMeetingSocketOpen,
    isPaused: () => this.status === RecordingStatus.PAUSED,
    emit: (stage, fields) => this.record(stage, fields),
  })
  private readonly languageSync: LanguageSync
  private readonly endListening: () => void
  /** The texts of the current connection so far. */
  private texts = 0
  private ending: Promise<void> | undefined

  constructor(
    private readonly block: CardBlock,
    card: RecordedCard,
    startedAt: number,
    createRecorder: CreateRecorder = options => new AudioRecorder(options),
  ) {
    const { cardId, document } = block
    this.recorder = createRecorder({
      onChange: () => card.changed(),
      onFrame: samples => this.watchdog.noteFrame(samples, this.connection.sendFrame(samples)),
      onSilencePause: card.onSilencePause,
      onMicDisconnect(kind) {
        dropMeetingSocket()
        card.onMicDisconnect(kind)
      },
      transcriptProgress: () => (isMeetingSocketOpen() && this.texts ? this.texts : undefined),
      onCaptureEvent: ({ kind, ...fields }) => this.record(kind, fields),
    })
    this.languageSync = createLanguageSync({
      initialLang: card.language(),
      onApplied: (_, details) => {
        card.dropInterim()
        this.record('language_switch', { outcome: 'applied', ...details })
      },
      onFailed: (_, details) => {
        this.record('language_switch', { outcome: 'failed', ...details })
        // A new connection begins in the new language.
        if (details.reason !== 'disconnected')
          showHostToast(translate('memo.meeting.transcript.language.failed'), ToastType.ERROR)
      },
    })
    this.connection = new TranscriptConnection({
      cardId,
      reports: { scene: 'transcript-reconnect', prefix: 'Transcript' },
      handshakeLimit: 8000,
      docLocalId: getHostProps()?.docLocalId ?? '',
      elapsedSeconds: () => this.duration,
      connectLanguage: () => this.languageSync.getConnectLang() || card.language(),
      sentences: () => readSentences(document, cardId, null),
      onConnected: () => {
        this.texts = 0
        this.watchdog.onConnected()
        this.languageSync.onConnected()
      },
      setConnectionLost: card.setConnectionLost,
      record: (stage, fields) => this.record(stage, fields),
    })
    this.endListening = onTranscriptMessage(message => {
      this.texts++
      this.watchdog.onTranscript(message.text)
      card.onTranscript(message)
    })
    this.watchdog.reset()
    const owner = currentRecordingOwner()
    const noteContent = this.notes
    this.local =
      owner && new LocalRecordingSession(startedAt, { ...owner, cardId, lang: card.language(), noteContent })
  }

  get status(): RecordingStatus {
    return this.recorder.status
  }

  /** Recorded seconds. */
  get duration(): number {
    return this.recorder.duration
  }

  get analyser(): AnalyserNode | null {
    return this.recorder.analyser
  }

  /** Names the recording on the device. */
  get dir(): string | undefined {
    return this.local?.dir
  }

  start() {
    return this.open('initial-connect-failed')
  }

  pause() {
    this.recorder.pause()
  }

  /** Goes on after a pause: with another microphone, if the old one is gone. */
  async resume(): Promise<RecorderStart> {
    if (this.recorder.resume()) {
      void this.connection.open('resume-connect-failed')
      return { ok: true }
    }
    this.record('start_requested', { resumeSegment: true })
    const result = await this.open('resume-connect-failed')
    const { ok, hasSystemAudio } = result
    if (ok) this.record('start_succeeded', { resumeSegment: true, hasSystemAudio })
    else if (!this.isOver) dropMeetingSocket()
    return result
  }

  setLanguage(lang: string) {
    this.languageSync.request(lang)
  }

  /** Settles when the sound is stored on the device, or in `sound`. */
  end(reason: StopReason): Promise<void> {
    this.ending ??= this.finish(reason)
    return this.ending
  }

  /** Deletes the recording: it is safe elsewhere, or nobody may have it. */
  async discard() {
    this.isAtRisk = false
    await this.ending
    this.sound = []
    await this.local?.discard()
  }

  /** Connects the live transcript, or lets it follow: on a slow network, nobody's first words wait for it. */
  private async open(reason: Parameters<TranscriptConnection['open']>[0]) {
    const connected = this.connection.open(reason).then(isConnected => {
      if (!this.isOver) this.record(isConnected ? 'socket_connected' : 'socket_initial_connect_failed')
    })
    await Promise.race([connected, new Promise(resolve => setTimeout(resolve, SETTINGS.transcriptHeadStart))])
    if (this.isOver) return CANCELLED
    const result = await this.recorder.start(this.local)
    if (!this.isOver) return result
    await this.recorder.stop()
    return CANCELLED
  }

  private async finish(reason: StopReason) {
    const { recorder, local } = this
    const { status, duration } = recorder
    const isKept = isUnderWay(status) && reason !== 'organisation_left'
    this.isOver = true
    this.endListening()
    this.watchdog.stop()
    // Whoever goes on with the meeting has its transcript, and asks for the summary.
    const goesOnElsewhere = reason === 'recorded_elsewhere'
    this.isTranscriptComplete = isKept && (this.connection.finish() || goesOnElsewhere)
    this.connection.dispose()
    endMeetingSocket(this.isTranscriptComplete && !goesOnElsewhere)
    this.languageSync.dispose()
    if (!isKept) {
      this.isAtRisk = false
      await recorder.stop()
      return local?.discard()
    }
    this.record('stop_requested', {
      stopReason: reason,
      phaseBeforeStop: status,
      durationSeconds: duration,
      shouldGenerate: this.isTranscriptComplete,
      hasPendingRecovery: local !== null && !local.hasFailed,
    })
    local?.markRecordingPending(this.isTranscriptComplete, this.notes)
    if (reason === 'pagehide') local?.endAtOnce()
    await recorder.stop()
    this.record('capture_finalized', { stopReason: reason, completeReceived: true })
    await local?.end()
    if (!local || local.hasFailed) this.sound = recorder.getRecordingData()
    this.isAtRisk = this.sound.length > 0
  }

  private get notes(): string {
    return this.block.attributes().notesContentText ?? ''
  }

  private record(stage: string, fields: Record<string, unknown> = {}) {
    emitRecordingDiagnostic(stage, this.block.cardId, fields)
  }
}
