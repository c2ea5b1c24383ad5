import { reportTelemetry } from '../../shell/services/telemetry.ts'
import { emitRecordingDiagnostic } from '../diagnostics.ts'
import { SETTINGS } from '../settings.ts'
import { createLanguageSync } from '../transcript/languageSync.ts'
import {
  endMeetingSocket,
  isMeetingSocketOpen,
  type MeetingSocketOptions,
  onTranscriptMessage,
} from '../transcript/meetingSocket.ts'
import { isInterim, isSentence, type TranscriptMessage } from '../transcript/messages.ts'
import { TranscriptConnection } from '../transcript/transcriptConnection.ts'
import { createTranscriptWatchdog } from '../transcript/transcriptWatchdog.ts'

/** "interrupted": it will come back. "degraded": it was given up; the whole recording is written down afterwards. */
type SessionState = 'connecting' | 'live' | 'interrupted' | 'degraded'

export interface SessionView {
  messages: readonly TranscriptMessage[]
  state: SessionState
}

interface SessionOptions {
  cardId: string
  docLocalId: string
  lang: string
  target: Partial<MeetingSocketOptions>
  onSentence?(sentence: TranscriptMessage): void
}

/** A short gap is not worth a notice. */
const NOTICE_DELAY = 2000

/** The live transcript of a meeting that the host records. */
export class TranscriptSession {
  view: SessionView = { messages: [], state: 'connecting' }
  private readonly listeners = new Set<() => void>()
  private readonly connection: TranscriptConnection
  private readonly language: ReturnType<typeof createLanguageSync>
  private readonly watchdog: ReturnType<typeof createTranscriptWatchdog>
  private readonly endListening: () => void
  private noticeTimer: ReturnType<typeof setTimeout> | undefined
  private opening: Promise<unknown> | null = null
  private isActive = true
  private socketError: string | undefined
  private readonly createdAt = performance.now()
  private wasLive = false
  private heard = 0

  constructor(private readonly options: SessionOptions) {
    const { cardId, docLocalId, lang, target } = options
    const tell = (outcome: string) => (_: string, details: object) => {
      if (outcome === 'applied') this.show({ messages: this.view.messages.filter(isSentence) })
      emitRecordingDiagnostic('language_switch', cardId, { outcome, ...details })
    }
    this.language = createLanguageSync({
      initialLang: lang,
      onApplied: tell('applied'),
      onFailed: tell('failed'),
    })
    this.connection = new TranscriptConnection({
      cardId,
      docLocalId,
      target: {
        ...target,
        onConnectionError: error => {
          this.socketError = (error as Partial<Event>).type
        },
      },
      reports: { scene: 'recording-note', prefix: 'TranscriptSession' },
      handshakeLimit: 15_000,
      elapsedSeconds: () => this.heard,
      connectLanguage: () => this.language.getConnectLang(),
      sentences: () => this.view.messages,
      onConnected: () => {
        this.language.onConnected()
        this.watchdog.onConnected()
        this.setState('live')
        if (this.wasLive) return
        this.wasLive = true
        const aliveSeconds = Math.floor((performance.now() - this.createdAt) / 1000)
        emitRecordingDiagnostic('socket_connected', cardId, { aliveSeconds })
      },
      setConnectionLost: isLost => this.setConnectionLost(isLost),
      record: (stage, fields) => emitRecordingDiagnostic(stage, cardId, fields),
    })
    this.watchdog = createTranscriptWatchdog({
      isRecording: () => this.isActive,
      isConnected: isMeetingSocketOpen,
      isPaused: () => false,
      emit: (event, extra) => {
        if (event === 'transcript_no_result')
          this.report('NoResult', 'transcript session has no result', extra)
      },
    })
    this.watchdog.reset()
    this.endListening = onTranscriptMessage(message => this.receive(message))
  }

  subscribe = (listener: () => void): (() => void) => {
    this.listeners.add(listener)
    return () => void this.listeners.delete(listener)
  }

  /** Connects, if that hasn't happened yet. */
  open() {
    // Until the memo is there, nobody knows the card.
    if (this.options.cardId) this.opening ??= this.openFirst()
  }

  private async openFirst() {
    if ((await this.connection.open('initial-connect-failed')) || !this.isActive) return
    this.report('InitialConnectionFailed', 'initial transcript socket connection failed', {
      attempts: 1,
      socketError: this.socketError,
    })
  }

  setLanguage(lang: string) {
    this.language.request(lang)
  }

  /** Relays 16-bit samples of the host. */
  sendFrame(data: ArrayBuffer) {
    this.open()
    const samples = new Int16Array(data, 0, data.byteLength >> 1)
    this.heard += samples.length / SETTINGS.sampleRate
    this.watchdog.noteFrame(samples, this.connection.sendFrame(samples))
  }

  /** Reports how it went at the end of the recording. Answers whether the transcript has all of it. */
  finish(): boolean {
    this.isActive = false
    this.watchdog.stop()
    return this.connection.finish()
  }

  dispose() {
    if (this.opening) endMeetingSocket()
    this.isActive = false
    clearTimeout(this.noticeTimer)
    this.endListening()
    this.watchdog.stop()
    this.language.dispose()
    this.connection.dispose()
  }

  private report(type: string, errmsg: string, extra: object) {
    reportTelemetry({
      category: 'editor',
      type: `TranscriptSession${type}`,
      scene: 'recording-note',
      severity: 'warning',
      errmsg,
      extra: { cardId: this.options.cardId, ...extra },
    })
  }

  private receive(message: TranscriptMessage) {
    const sentences = this.view.messages.filter(isSentence)
    this.watchdog.onTranscript(message.text)
    this.show({ messages: [...sentences, message] })
    if (!isInterim(message)) this.options.onSentence?.(message)
  }

  private setConnectionLost(isLost: boolean) {
    if (!isLost) return this.setState('live')
    this.setState(this.connection.isDegraded ? 'degraded' : 'connecting')
    this.noticeTimer = setTimeout(() => {
      this.setState(this.connection.isDegraded ? 'degraded' : 'interrupted')
    }, NOTICE_DELAY)
  }

  private setState(state: SessionState) {
    clearTimeout(this.noticeTimer)
    if (state !== this.view.state) this.show({ state })
  }

  private show(change: Partial<SessionView>) {
    this.view = { ...this.view, ...change }
    for (const listener of [...this.listeners]) listener()
  }
}
