import { createEmitter } from '../../../common/createEmitter.ts'
import { reportTelemetry } from '../../shell/services/telemetry.ts'
import { emitDiagnostic } from '../diagnostics.ts'
import { SETTINGS } from '../settings.ts'
import { createLanguageSync, type LanguageSync } from '../transcript/languageSync.ts'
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
  target: Partial<MeetingSocketOptions>
  onSentence?(sentence: TranscriptMessage): void
}

/** The live transcript of a meeting that the host records. */
export class TranscriptSession {
  view: SessionView = { messages: [], state: 'connecting' }
  private readonly changes = createEmitter()
  private readonly connection: TranscriptConnection
  private readonly language: LanguageSync
  private readonly watchdog: ReturnType<typeof createTranscriptWatchdog>
  private readonly endListening: () => void
  private opening: Promise<unknown> | null = null
  private isActive = true
  private socketError: string | undefined
  private wasLive = false
  /** Connections that were lost or came to nothing since the last good one. */
  private failures = 0
  private heard = 0
  private readonly target: Partial<MeetingSocketOptions>

  constructor(private readonly options: SessionOptions) {
    const { cardId, docLocalId, target } = options
    const record = (stage: string, fields: object) => emitDiagnostic({ stage, cardId, docLocalId, ...fields })
    this.target = {
      ...target,
      onConnectionError: error => {
        this.socketError = (error as Partial<Event>).type
      },
    }
    const tell = (outcome: string) => (_: string, details: object) => {
      if (outcome === 'applied') this.show({ messages: this.view.messages.filter(isSentence) })
      record('language_switch', { outcome, ...details })
    }
    this.language = createLanguageSync({
      initialLang: '',
      onApplied: tell('applied'),
      onFailed: tell('failed'),
    })
    this.connection = new TranscriptConnection({
      cardId,
      docLocalId,
      target: this.target,
      reports: { scene: 'recording-note', prefix: 'TranscriptSession' },
      handshakeLimit: 15_000,
      elapsedSeconds: () => this.heard,
      connectLanguage: () => this.language.getConnectLang(),
      sentences: () => this.view.messages,
      onConnected: () => {
        this.language.onConnected()
        this.watchdog.onConnected()
        // One that is closed again at once mustn't take the notice away.
        if (this.view.state !== 'interrupted') this.setState('live')
        if (this.wasLive) return
        this.wasLive = true
        const { attempts, aliveSeconds } = this.connection.situation
        record('socket_connected', { attempts, aliveSeconds })
      },
      setConnectionLost: isLost => this.setConnectionLost(isLost),
      record,
    })
    this.watchdog = createTranscriptWatchdog({
      isRecording: () => this.isActive,
      isConnected: isMeetingSocketOpen,
      isPaused: () => false,
      emit: (event, { paused: _, ...extra }) => {
        const { businessCode, online, attempts } = this.connection.situation
        if (event === 'transcript_no_result')
          this.report('NoResult', 'transcript session has no result', {
            ...extra,
            businessCode,
            online,
            attempts,
          })
      },
    })
    this.watchdog.reset()
    this.endListening = onTranscriptMessage(message => this.receive(message))
  }

  subscribe = this.changes.subscribe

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

  /** Drafts have a title, which may change while they are recorded. */
  setTitle(title: string | undefined) {
    if (title === this.target.title) return
    this.target.title = title
    void this.connection.renew()
  }

  setLanguage(lang: string) {
    if (this.opening) this.language.request(lang)
    // The first connection names it.
    else this.language.reset(lang)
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
    this.failures = isLost ? this.failures + 1 : 0
    if (!isLost) return this.setState('live')
    if (this.connection.isDegraded) return this.setState('degraded')
    // Most gaps end with the first attempt, and are not worth a notice.
    const isLong = this.failures > 1 || navigator.onLine === false
    this.setState(this.wasLive && isLong ? 'interrupted' : 'connecting')
  }

  private setState(state: SessionState) {
    if (state !== this.view.state) this.show({ state })
  }

  private show(change: Partial<SessionView>) {
    this.view = { ...this.view, ...change }
    this.changes.emit()
  }
}
