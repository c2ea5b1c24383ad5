/*
 * Decides when the page's one transcript socket is opened again and when the live transcript is
 * given up. `open` and `renew` connect directly; a later close reaches `handleTranscriptClose`,
 * whose policy leads to giving up, to a token refresh or to a delayed `reconnect`. A reconnect
 * counts only after a verdict, which the service's first words, a close or a time limit settles.
 * `isBusy` keeps a second retry from being planned meanwhile. An instance serves one recording:
 * `isEnded` is checked after waiting, because the recording may have ended in between.
 */
import { listenToPage } from '../../../common/listenToPage.ts'
import { getHostProps } from '../../shell/config/hostConfiguration.ts'
import { translate } from '../../shell/i18n.ts'
import { showHostToast } from '../../shell/services/hostToast.ts'
import { tokenRefresh } from '../../shell/services/tokenRefresh.ts'
import { getStoredToken } from '../../shell/services/tokens.ts'
import { backOffDelay, SETTINGS } from '../settings.ts'
import {
  classifyCloseCode,
  countCloseCode,
  TRANSCRIPT_RETRY_LIMITED_MAX,
  TRANSCRIPT_SERVER_RETRY_WINDOW_MS,
} from './closeCodes.ts'
import { ConnectionLog, type DegradeReason, type LoggedRecording } from './connectionLog.ts'
import {
  connectMeetingSocket,
  dropMeetingSocket,
  endMeetingSocket,
  isMeetingSocketOpen,
  type MeetingSocketOptions,
  meetingSocketGeneration,
  onMeetingMessage,
  onMeetingSocketClose,
  onTranscriptMessage,
  sendPcmFrame,
  unsentAudioBytes,
} from './meetingSocket.ts'
import {
  isInterim,
  isLanguageMessage,
  isSentence,
  type TranscriptMessage,
  TranscriptMessageCode,
} from './messages.ts'

/** A connection counts as stable after it has been open this long. */
const STABLE_TIME = 10_000

/** What the connection knows of the recording that it serves. */
interface TranscribedRecording extends LoggedRecording {
  docLocalId: string
  /** A connection that isn't open after this time is given up, in ms. */
  handshakeLimit: number
  /** What the socket's address says of it beyond that. */
  target?: Partial<MeetingSocketOptions>
  /**
   * Asked at each attempt, so a reconnect carries the language wanted at that moment.
   */
  connectLanguage(): string
  /** What is written down already. */
  sentences(): readonly TranscriptMessage[]
  onConnected(): void
  /** Whether the live transcript is missing something at the moment. */
  setConnectionLost(isLost: boolean): void
}

type ConnectResult = 'connected' | 'failed' | 'timeout'

/**
 * Keeps the live transcript of one recording connected until `finish` or `dispose`. The recording goes on whatever
 * happens here: what the live transcript misses is written down from the uploaded sound.
 */
export class TranscriptConnection {
  private readonly log: ConnectionLog
  private isEnded = false
  /** When the current socket opened, on the monotonic clock. */
  private connectedAt: number | null = null
  /**
   * The socket generation that the last successful attempt saw. A close of any other socket is
   * logged without a lifetime.
   */
  private connectedGeneration = -1
  private connecting: Promise<ConnectResult> | null = null
  /** Waits after a reconnect for the first word of the service, or for the socket to be closed again. */
  private verdict: ((isGood: boolean) => void) | null = null
  private stableTimer: Timer
  private retryTimer: Timer
  private isReconnecting = false
  /** The live transcript was given up for this recording. */
  isDegraded = false
  /**
   * Counts successful refreshes and is never set back: a second 4401 in the same recording gives
   * up, however much later it comes.
   */
  private tokenRefreshes = 0
  private isRefreshing = false
  /**
   * The step handed to `backOffDelay`. It returns to 0 when a stable connection closes, or when
   * the network is back and no server limit is running.
   */
  private backOff = 0
  /**
   * Retries planned since an unbroken run of 4500 closes began; null outside such a run.
   */
  private limitedRetries: number | null = null
  /**
   * The time of the first 4503 in an unbroken run of them; null outside such a run.
   */
  private serverRetrySince: number | null = null
  private endContinuityCheck = () => {}
  private readonly ends: (() => void)[]

  constructor(private readonly recording: TranscribedRecording) {
    this.log = new ConnectionLog(recording)
    this.ends = [
      onMeetingMessage((code, message) => this.handleTranscriptCode(code, message)),
      onMeetingSocketClose(({ code, reason, wasClean }) => {
        this.handleTranscriptClose({ closeCode: code, reason, wasClean })
      }),
      listenToPage('offline', () => this.handleOffline()),
      listenToPage('online', () => void this.handleOnline()),
    ]
  }

  /** Forgets the recording. Whoever calls it also closes the socket. */
  dispose() {
    this.isEnded = true
    // Wakes a `reconnect` that waits for its verdict, which then sees `isEnded` and stops.
    this.settleVerdict(false)
    this.cancelStableTimer()
    this.cancelRetry()
    this.endContinuityCheck()
    // Emptying the list lets a second call, such as one after `finish`, find nothing to undo.
    for (const end of this.ends.splice(0)) end()
  }

  /** The first connection of a recording, or the one after a pause. The recording starts or goes on all the same. */
  async open(reason: 'initial-connect-failed' | 'resume-connect-failed'): Promise<boolean> {
    // No attempt is made without a network; the `online` event makes it later.
    if (!isOnline()) {
      this.log.beginOutage('offline')
      this.recording.setConnectionLost(true)
      return false
    }
    if (isMeetingSocketOpen() || this.isDegraded || this.isBusy) return isMeetingSocketOpen()
    return this.connect(reason)
  }

  /** Connects anew, because the address says something else of the recording. The next connection would say it anyway. */
  async renew(): Promise<void> {
    // An attempt under way still uses the old address, and `connectTranscript` would only join it.
    // Once it is over, a new one can be made.
    await this.connecting
    if (!this.isEnded && isMeetingSocketOpen()) await this.connect('renewal-failed')
  }

  private async connect(reason: string): Promise<boolean> {
    // Read before the attempt: only a connection that ends an outage has something to recover
    // from.
    const hadOutage = this.log.outage !== null
    const result = await this.connectTranscript()
    if (this.isEnded) return false
    if (result === 'connected') {
      if (hadOutage) this.runTranscriptRecovered()
      return true
    }
    this.log.beginOutage()
    this.recording.setConnectionLost(true)
    this.scheduleTranscriptReconnect(reason)
    return false
  }

  /** For reports of whoever records. */
  get situation() {
    return this.log.situation
  }

  /** Relays a frame of 16-bit samples. What doesn't get through counts as lost. */
  sendFrame(samples: Int16Array<ArrayBuffer>): boolean {
    // The whole underlying buffer is sent, so `samples` must not be a view of a part of a larger
    // one.
    const isSent = sendPcmFrame(samples.buffer)
    if (!isSent) this.log.lostSeconds += samples.length / SETTINGS.sampleRate
    return isSent
  }

  /**
   * Settles at the stop whether the live transcript can stand for the whole recording, and reports how the connection
   * was. If not, the summary is written from the sound.
   */
  finish(): boolean {
    // Two bytes make a sample: at 16,000 samples a second, 480,000 waiting bytes are 15 s. Call
    // `finish` before the socket is closed, as closing empties this count and `isConnected` would
    // be false.
    this.log.lostSeconds += unsentAudioBytes() / 2 / SETTINGS.sampleRate
    const isConnected = isMeetingSocketOpen()
    const mostLost = this.recording.elapsedSeconds() * SETTINGS.mostLost
    const finishedNormally = !this.isDegraded && isConnected && this.log.lostSeconds <= mostLost
    this.log.summarise({
      finishedNormally,
      isConnected,
      isRecovering: this.verdict !== null,
      isDegraded: this.isDegraded,
    })
    this.dispose()
    return finishedNormally
  }

  /**
   * While one of these holds, a next step is already on its way, and `scheduleTranscriptReconnect`
   * does nothing.
   */
  private get isBusy() {
    return this.isReconnecting || this.isRefreshing || this.retryTimer !== undefined
  }

  /**
   * Tells the age of the current connection, so handlers must read it before they clear
   * `connectedAt`.
   */
  private get isStable() {
    return this.connectedAt !== null && performance.now() - this.connectedAt >= STABLE_TIME
  }

  private connectTranscript(): Promise<ConnectResult> {
    if (this.connecting) return this.connecting
    const { outage } = this.log
    this.log.attempts++
    this.connecting = this.attempt()
    // Registered before the promise is handed out, so `connecting` is null again by the time a
    // caller goes on. A failure is counted only if the outage that was running at the start is
    // still the current one.
    void this.connecting.then(result => {
      this.connecting = null
      if (result === 'connected' || !outage || outage !== this.log.outage) return
      countCloseCode(
        this.log.reconnectFailures,
        result === 'timeout' ? 'handshake_timeout' : 'handshake_failed',
      )
    })
    return this.connecting
  }

  private async attempt(): Promise<ConnectResult> {
    const props = getHostProps()
    const { handshakeLimit } = this.recording
    let timer: Timer
    const limit = new Promise<'timeout'>(resolve => {
      timer = setTimeout(() => resolve('timeout'), handshakeLimit)
    })
    const connected = connectMeetingSocket({
      baseUrl: props?.wsUrlAIMeetingNote as string | undefined,
      token: getStoredToken() ?? props?.token,
      docLocalId: this.recording.docLocalId,
      cardId: this.recording.cardId,
      userId: props?.userId,
      orgId: props?.orgId,
      lang: this.recording.connectLanguage(),
      ...this.recording.target,
    })
    // `connectMeetingSocket` answers false instead of rejecting, so the race has three results:
    // true, false and `timeout`.
    const first = await Promise.race([connected, limit])
    clearTimeout(timer)
    // The time limit can win although the socket has just opened; that still counts as connected.
    if (first === true || (first === 'timeout' && isMeetingSocketOpen())) {
      this.connectedAt = performance.now()
      this.connectedGeneration = meetingSocketGeneration()
      this.recording.onConnected()
      return 'connected'
    }
    // After the end the shared socket may already serve another recording, so a late timeout must
    // not close it.
    if (first === false || this.isEnded) return 'failed'
    console.warn(`[AIMeetingNote] 转录 socket 建连超过${handshakeLimit}ms 未完成，放弃本次连接`)
    // Closing removes the socket's handlers first, so this timeout doesn't come back as a close
    // event.
    endMeetingSocket()
    return 'timeout'
  }

  handleTranscriptClose(event: { closeCode?: number; reason?: string; wasClean?: boolean }) {
    const { closeCode: code, reason, wasClean } = event
    const policy = code === undefined ? 'retry' : classifyCloseCode(code)
    if (policy === 'ignore') return
    // This and the next value depend on `connectedAt`, which the branches below clear.
    const wasConnected = this.connectedAt !== null
    const wasStable = this.isStable
    // Only sockets that had opened are counted here; `connectTranscript` counts the failed
    // handshakes.
    if (this.log.outage && wasConnected && code !== undefined)
      countCloseCode(this.log.reconnectFailures, code)
    const isOwnSocket = this.connectedGeneration === meetingSocketGeneration()
    const lifetime =
      wasConnected && isOwnSocket ? Math.floor((performance.now() - this.connectedAt!) / 1000) : undefined
    // A timer that still runs means that the last recovery didn't last for `STABLE_TIME`, so it
    // counts as a failure after all.
    if (this.stableTimer !== undefined) {
      this.cancelStableTimer()
      this.log.noteFailure()
    }
    this.log.noteClose(code, reason, lifetime, wasClean)

    if (policy === 'stop' || (policy === 'refresh-token' && this.tokenRefreshes)) {
      this.settleVerdict(false)
      this.connectedAt = null
      this.degradeTranscript(
        policy === 'stop' ? 'socket-4400-no-retry' : 'socket-4401-after-token-refresh',
        code,
      )
    } else if (policy === 'refresh-token') {
      void this.refreshToken(code!)
    } else {
      this.noteRetryPolicy(code, wasStable)
      // Read first, because `settleVerdict` clears the field.
      const waitsForVerdict = this.verdict !== null
      this.connectedAt = null
      this.settleVerdict(false)
      // Whoever is connecting or waits for the verdict handles the failure.
      if (waitsForVerdict || !wasConnected) return
      // Without a stable time the delay goes on growing, so a service that accepts and closes at
      // once isn't called at the shortest delay again and again.
      if (wasStable) this.backOff = 0
      this.markTranscriptInterrupted('connection-lost', code)
      this.scheduleTranscriptReconnect(wasStable ? 'closed-after-stable' : 'closed-right-after-open')
    }
  }

  /**
   * A stable connection or any other code ends a run. Two planned retries after 4500 stay 2 with
   * the next 4500, but a 1006 in between sets the count to null.
   */
  private noteRetryPolicy(code: number | undefined, wasStable: boolean) {
    if (wasStable) this.limitedRetries = this.serverRetrySince = null
    this.limitedRetries = code === 4500 ? (this.limitedRetries ?? 0) : null
    this.serverRetrySince = code === 4503 ? (this.serverRetrySince ?? Date.now()) : null
  }

  private async refreshToken(code: number) {
    this.limitedRetries = this.serverRetrySince = null
    this.isRefreshing = true
    this.settleVerdict(false)
    this.connectedAt = null
    this.markTranscriptInterrupted('connection-lost', code)
    const token = await tokenRefresh({ joinInFlight: true, forceRefresh: true })
    if (this.isEnded) return
    // Cleared before the reconnect is planned, since `isBusy` would refuse it otherwise.
    this.isRefreshing = false
    if (!token) return this.degradeTranscript('socket-4401-token-refresh-failed', 4401)
    this.tokenRefreshes++
    this.scheduleTranscriptReconnect('socket-4401-token-refreshed')
  }

  private scheduleTranscriptReconnect(reason: string) {
    if (this.isEnded || this.isDegraded || this.isBusy || !isOnline() || isMeetingSocketOpen()) return
    const { limitedRetries, serverRetrySince } = this
    // The count rises with each retry that is planned. With a limit of 3, the counts 0, 1 and 2
    // still get one, and 3 gives up.
    if (limitedRetries !== null && limitedRetries >= TRANSCRIPT_RETRY_LIMITED_MAX)
      return this.degradeTranscript('socket-4500-retries-exhausted', 4500)
    // The window is checked only when a retry is due to be planned; no timer ends it.
    if (serverRetrySince !== null && Date.now() - serverRetrySince >= TRANSCRIPT_SERVER_RETRY_WINDOW_MS)
      return this.degradeTranscript('socket-4503-retry-timeout', 4503)
    const delay = backOffDelay(this.backOff++)
    if (limitedRetries !== null) this.limitedRetries = limitedRetries + 1
    console.warn(`[AIMeetingNote] 转录连接不可用（${reason}），${delay}ms 后重试`)
    this.retryTimer = setTimeout(() => {
      // A leftover handle would keep `isBusy` true, and no retry could follow this one if it
      // fails.
      this.retryTimer = undefined
      void this.reconnect()
    }, delay)
  }

  private async reconnect() {
    this.log.reconnectAttempts++
    this.isReconnecting = true
    // The result isn't needed: the state of the socket decides, as it may have closed again
    // already.
    await this.connectTranscript()
    if (this.isEnded) return
    if (isMeetingSocketOpen()) {
      const isGood = await this.awaitReconnectVerdict()
      if (this.isEnded) return
      this.isReconnecting = false
      if (isGood) {
        this.runTranscriptRecovered()
        console.log('[AIMeetingNote] 转录连接已恢复')
        return
      }
      console.warn('[AIMeetingNote] 建连后未通过定性（连接再次断开），继续退避')
    }
    // Must come before the scheduling below, which does nothing while a reconnect is under way.
    this.isReconnecting = false
    this.log.noteFailure()
    this.recording.setConnectionLost(true)
    this.scheduleTranscriptReconnect('reconnect-failed')
  }

  /**
   * Three things settle it: a message from the service as good, a close as bad, and the time limit
   * by whether the socket is open then.
   */
  private awaitReconnectVerdict(): Promise<boolean> {
    return new Promise(resolve => {
      // The service has nothing to say while nobody speaks: a socket that stays open is good, too.
      const timer = setTimeout(() => this.settleVerdict(isMeetingSocketOpen()), this.recording.handshakeLimit)
      this.verdict = isGood => {
        clearTimeout(timer)
        resolve(isGood)
      }
    })
  }

  private settleVerdict(isGood: boolean) {
    const { verdict } = this
    // Cleared before the call, so whatever settles later finds nothing and does no harm.
    this.verdict = null
    verdict?.(isGood)
  }

  private markTranscriptInterrupted(reason?: 'offline' | 'connection-lost', code?: number) {
    this.log.beginOutage(reason, code)
    this.recording.setConnectionLost(true)
  }

  private runTranscriptRecovered() {
    this.recording.setConnectionLost(false)
    this.cancelStableTimer()
    const { outage } = this.log
    if (outage) {
      this.log.markRecovery()
      const openFor = this.connectedAt === null ? 0 : performance.now() - this.connectedAt
      // The loss is taken back at once, but the outage ends in the log only after `STABLE_TIME`.
      // Time already spent open counts: after a silent verdict of 8 s, 2 s remain.
      this.stableTimer = setTimeout(
        () => {
          this.stableTimer = undefined
          // The timer may only end the outage that it was started for.
          if (outage === this.log.outage && isMeetingSocketOpen()) this.log.endOutage()
        },
        Math.max(0, STABLE_TIME - openFor),
      )
    }
    this.armContinuityCheck()
  }

  private cancelStableTimer() {
    clearTimeout(this.stableTimer)
    this.stableTimer = undefined
  }

  private degradeTranscript(reason: DegradeReason, code?: number) {
    // Nothing in this class takes it back. From here on neither a retry nor the `online` event
    // connects again.
    this.isDegraded = true
    this.markTranscriptInterrupted('connection-lost', code)
    this.cancelRetry()
    this.log.noteDegraded(reason, code)
  }

  private cancelRetry() {
    clearTimeout(this.retryTimer)
    // The handle must go as well as the timer, because `isBusy` reads it.
    this.retryTimer = undefined
  }

  /** After a reconnect the service must go on where it was: with new sentences, at later times. */
  private armContinuityCheck() {
    // Ends the check of an earlier reconnect, so that one at most is listening.
    this.endContinuityCheck()
    const known = this.recording.sentences()
    // Missing ids are left out; otherwise two sentences without one would look like a collision.
    const ids = new Set(known.map(({ segmentId }) => segmentId).filter(Boolean))
    const prevSpeakAt = known.findLast(({ speakAt }) => typeof speakAt === 'number')?.speakAt
    this.endContinuityCheck = onTranscriptMessage(message => {
      if (!isSentence(message)) return
      // Only the first sentence after the reconnect is compared.
      this.endContinuityCheck()
      const { segmentId, speakAt } = message
      const idCollision = ids.has(segmentId)
      // An equal time counts, too: after a sentence at 5000 ms, the next one at 5000 is reported
      // and one at 5001 isn't.
      const speakAtRegressed =
        prevSpeakAt !== undefined && typeof speakAt === 'number' && speakAt <= prevSpeakAt
      if (!idCollision && !speakAtRegressed) return
      const extra = { idCollision, speakAtRegressed, segmentId, speakAt, prevSpeakAt }
      console.warn('[AIMeetingNote] 重连后 transcript 续接异常', { idCollision, speakAtRegressed })
      this.log.report('ContinuityBroken', 'transcript continuity broken after reconnect', { extra })
    })
  }

  private handleTranscriptCode(code: number, message: TranscriptMessage) {
    // An error or a microphone check doesn't prove the connection good; the verdict then waits for
    // its time limit.
    if (code === TranscriptMessageCode.STARTED || isInterim(message) || isSentence(message))
      this.settleVerdict(true)
    if (code === TranscriptMessageCode.MICROPHONE_CHECK) this.askForMicrophoneCheck(code)
    // A failed language switch may carry such a code as well, but it says nothing about the
    // connection.
    if (code >= 400 && !isLanguageMessage(message)) this.log.noteServerError(code, message.message)
  }

  /**
   * Never set back, so the hint appears once in a recording, however often the service asks.
   */
  private isMicrophoneCheckShown = false

  private askForMicrophoneCheck(code: number) {
    if (this.isMicrophoneCheckShown) return
    this.isMicrophoneCheckShown = true
    showHostToast(translate('memo.meeting.microphone.check'))
    const extra = { businessCode: code, elapsedSeconds: this.recording.elapsedSeconds() }
    this.log.report('MicrophoneCheck', 'transcript microphone check requested', {
      errcode: code,
      extra,
    })
  }

  private handleOffline() {
    console.log('[AIMeetingNote] 浏览器 offline 事件触发')
    // The retry that was due never ran.
    if (this.retryTimer !== undefined && this.limitedRetries) this.limitedRetries--
    // Has to come before `connectedAt` is cleared, which would make the connection look unstable.
    if (this.isStable) this.limitedRetries = this.serverRetrySince = null
    this.cancelStableTimer()
    this.cancelRetry()
    this.connectedAt = null
    // Dropping tells no close listener, so the steps that a close would bring are taken here.
    dropMeetingSocket()
    this.settleVerdict(false)
    this.markTranscriptInterrupted('offline')
  }

  private async handleOnline() {
    console.log('[AIMeetingNote] 浏览器 online 事件触发')
    if (this.isReconnecting || this.verdict || this.isRefreshing || this.isDegraded || isMeetingSocketOpen())
      return
    // Goes through the scheduler, so that a network that comes and goes can't get round the limits
    // for 4500 and 4503.
    if (this.limitedRetries !== null || this.serverRetrySince !== null)
      return this.scheduleTranscriptReconnect('online-after-server-close')
    // A retry still waiting would run beside the attempt that is made now.
    this.cancelRetry()
    this.backOff = 0
    await this.reconnect()
  }
}

/**
 * Undefined means that nothing is planned, which `isBusy` and the handling of closes rely on.
 */
type Timer = ReturnType<typeof setTimeout> | undefined

function isOnline(): boolean {
  // Only a clear false counts as offline; without a `navigator` the page is taken to be online.
  return globalThis.navigator?.onLine !== false
}
