import { withoutTokens } from '../../../common/maskedText.ts'
import { reportTelemetry } from '../../shell/services/telemetry.ts'
import { type CloseCounts, countCloseCode } from './closeCodes.ts'

/** A stretch of a recording without a live connection. Times of the recording are in seconds, others in ms. */
interface TranscriptOutage {
  wallStartedAt: number
  reconnectBase: number
  lostBase: number
  /** Its entry in the list, which holds only the first few. */
  entry?: [start: number, end: number | null]
  /** Set when a connection came back, which must last for a while to end the outage. */
  recoveredAt?: number
  wallRecoveredAt?: number
}

export interface LoggedRecording {
  cardId: string
  /** Where reports come from: the card of a memo, or the page of a host that records. */
  reports: { scene: string; prefix: 'Transcript' | 'TranscriptSession' }
  elapsedSeconds(): number
  record(stage: string, fields: Record<string, unknown>): void
}

/** Why the live transcript of a recording was given up. */
export type DegradeReason =
  | 'socket-4400-no-retry'
  | 'socket-4401-after-token-refresh'
  | 'socket-4401-token-refresh-failed'
  | 'socket-4500-retries-exhausted'
  | 'socket-4503-retry-timeout'

const MOST_OUTAGES = 5
const MOST_SERVER_ERRORS = 5

/** Text of the service for reports: without tokens, and cut. */
function maskTokenInText(text: unknown): string | undefined {
  return typeof text === 'string' && text ? withoutTokens(text).slice(0, 512) : undefined
}

/** What happened to the transcript connection of one recording, and its reports. Each report is made once. */
export class ConnectionLog {
  lostSeconds = 0
  reconnectAttempts = 0
  consecutiveFailures = 0
  outage: TranscriptOutage | null = null
  readonly reconnectFailures: CloseCounts = {}
  private readonly outages: [start: number, end: number | null][] = []
  private readonly outageStarts: CloseCounts = {}
  private readonly serverErrors: Record<string, number> = {}
  private outageCount = 0
  private wallLost = 0
  private lastClose: { code?: number; reason?: string; socketLifetime?: number; wasClean?: boolean } = {}
  private lastServer: { code?: number; message?: string } = {}
  private readonly reported = new Set<string>()
  private readonly createdAt = performance.now()
  /** Connections that were tried, with or without success. */
  attempts = 0

  constructor(private readonly recording: LoggedRecording) {}

  private get isOfCard() {
    return this.recording.reports.prefix === 'Transcript'
  }

  /** How things stand, for any report. */
  get situation() {
    return {
      businessCode: this.lastServer.code,
      online: globalThis.navigator?.onLine ?? null,
      attempts: this.attempts,
      aliveSeconds: Math.floor((performance.now() - this.createdAt) / 1000),
    }
  }

  noteClose(code?: number, reason?: string, socketLifetime?: number, wasClean?: boolean) {
    this.lastClose = { code, reason: maskTokenInText(reason), socketLifetime, wasClean }
    if (code === undefined) return
    const { statistics } = this
    this.report('SocketClosed', 'transcript socket closed', {
      errcode: code,
      extra: { reason: 'socket-closed', ...statistics },
    })
    if (code === 4503)
      this.report('ServerRetryRequested', 'transcript server requested retry', {
        errcode: code,
        extra: { reason: 'server-close-4503', ...statistics },
      })
  }

  noteServerError(code: number, text: unknown) {
    const message = maskTokenInText(text)
    this.lastServer = { code, message }
    const key = `${code} ${(message ?? '').slice(0, 80)}`.trim()
    if (key in this.serverErrors || Object.keys(this.serverErrors).length < MOST_SERVER_ERRORS)
      this.serverErrors[key] = (this.serverErrors[key] ?? 0) + 1
    const extra = {
      businessCode: code,
      socketServerMessage: message,
      elapsedSeconds: this.recording.elapsedSeconds(),
    }
    const options = { errcode: code, extra, once: `ServerError ${code}` }
    this.report('ServerError', 'transcript server error message', options)
  }

  beginOutage(reason?: 'offline' | 'connection-lost', code?: number) {
    if (this.outage) return
    this.outage = {
      wallStartedAt: Date.now(),
      reconnectBase: this.reconnectAttempts,
      lostBase: this.lostSeconds,
    }
    if (this.outages.length < MOST_OUTAGES) {
      this.outage.entry = [this.recording.elapsedSeconds(), null]
      this.outages.push(this.outage.entry)
    }
    this.outageCount++
    countCloseCode(this.outageStarts, reason === 'offline' ? 'offline' : (code ?? 'unknown'))
    this.report('Interrupted', 'transcript connection interrupted', {
      errcode: this.lastClose.code,
      extra: { reason, ...this.statistics },
    })
  }

  /** A connection came back. Whether it lasts is known later. */
  markRecovery() {
    if (!this.outage) return
    this.outage.recoveredAt = this.recording.elapsedSeconds()
    this.outage.wallRecoveredAt = Date.now()
  }

  endOutage() {
    const { outage } = this
    if (!outage) return
    const wallLost = Math.max(0, (outage.wallRecoveredAt ?? Date.now()) - outage.wallStartedAt)
    this.wallLost += wallLost
    this.recording.record('socket_recovered', {
      reconnectAttempts: this.reconnectAttempts - outage.reconnectBase,
      lostSeconds: Math.round(this.lostSeconds - outage.lostBase),
      wallLostSeconds: Math.round(wallLost / 1000),
    })
    if (outage.entry) outage.entry[1] = outage.recoveredAt ?? null
    this.outage = null
    this.consecutiveFailures = 0
    if (this.isOfCard) return
    const extra = { reason: 'connection-restored', ...this.statistics }
    this.report('Recovered', 'transcript connection recovered', { extra })
  }

  noteFailure() {
    this.consecutiveFailures++
    if (this.consecutiveFailures < 3) return
    const { consecutiveFailures, reconnectAttempts } = this
    this.report('ReconnectRepeatedFailure', 'transcript reconnect failed repeatedly', {
      extra: { consecutiveFailures, ...this.statistics, reconnectAttempts },
    })
  }

  noteDegraded(reason: DegradeReason, code?: number) {
    const message = this.isOfCard
      ? 'transcript connection degraded, no further retry'
      : `transcript session degraded: ${reason}`
    this.report('Degraded', message, {
      severity: 'degraded',
      errcode: code,
      extra: { ...this.statistics, reason, closeCode: code },
    })
  }

  report(
    type: string,
    errmsg: string,
    options: {
      severity?: 'warning' | 'degraded'
      errcode?: number
      extra?: Record<string, unknown>
      once?: string
    } = {},
  ) {
    const { severity = 'warning', errcode, extra, once = type } = options
    if (this.reported.has(once)) return
    this.reported.add(once)
    const { scene, prefix } = this.recording.reports
    reportTelemetry({
      category: 'editor',
      // The summary has one name in both.
      type: type === 'Summary' ? 'TranscriptSessionSummary' : prefix + type,
      scene,
      severity,
      errmsg,
      ...(errcode !== undefined && { errcode }),
      extra: { cardId: this.recording.cardId, ...extra },
    })
  }

  /** The report at the end of a recording whose connection was not always there. */
  summarise(state: {
    finishedNormally: boolean
    isConnected: boolean
    isRecovering: boolean
    isDegraded: boolean
  }) {
    const { finishedNormally, isConnected, isRecovering, isDegraded } = state
    const { outage, lostSeconds, reconnectAttempts, outageCount } = this
    const totalSeconds = this.recording.elapsedSeconds()
    const recovered = isConnected ? outage?.wallRecoveredAt : undefined
    const openLost = outage ? Math.max(0, (recovered ?? Date.now()) - outage.wallStartedAt) : 0
    if (outage?.entry && isConnected) outage.entry[1] = outage.recoveredAt ?? null
    console.log('[AIMeetingNote] 停止录音', {
      isNormal: finishedNormally,
      connected: isConnected,
      recovering: isRecovering,
      lostSeconds,
      totalSeconds,
      reconnectTotal: reconnectAttempts,
    })
    if (!lostSeconds && !reconnectAttempts && !isDegraded && finishedNormally && !outageCount) return
    const ofCard = finishedNormally
      ? 'transcript session finished with reconnects'
      : 'transcript session fell back to upload'
    this.report('Summary', this.isOfCard ? ofCard : 'transcript session summary', {
      severity: finishedNormally ? 'warning' : 'degraded',
      extra: {
        totalSeconds,
        lostSeconds,
        lostRatio: totalSeconds ? Math.round((lostSeconds / totalSeconds) * 1000) / 1000 : 0,
        reconnectAttempts,
        finishedNormally,
        connectedAtStop: isConnected,
        inRecoveryWindow: isRecovering,
        lastBusinessCode: this.lastServer.code,
        degraded: isDegraded,
        outageCount,
        outageStartCounts: this.outageStarts,
        reconnectFailureCounts: this.reconnectFailures,
        wallLostSeconds: Math.round((this.wallLost + openLost) / 1000),
        outages: this.outages,
        serverErrorCounts: this.serverErrors,
        closeCode: this.lastClose.code,
        socketServerMessage: this.lastServer.message,
      },
    })
  }

  private get statistics() {
    return {
      elapsedSeconds: this.recording.elapsedSeconds(),
      lostSeconds: this.lostSeconds,
      reconnectAttempts: this.reconnectAttempts,
      outageCount: this.outageCount,
      closeCode: this.lastClose.code,
      socketCloseReason: this.lastClose.reason,
      socketLifetime: this.lastClose.socketLifetime,
      wasClean: this.lastClose.wasClean,
      socketServerMessage: this.lastServer.message,
      ...this.situation,
    }
  }
}
