import { holdAudioUplink, onMeetingMessage, releaseAudioUplink, sendLanguageChange } from './meetingSocket.ts'
import { isLanguageMessage } from './messages.ts'

interface LanguageSwitchDetails {
  lang: string
  fromLang: string
  languageSeq: number
  attempts: number
  elapsedMs: number
  /** Why the last attempt failed. */
  reason?: string
  errorCode?: number
}

interface LanguageSyncOptions {
  initialLang: string
  /** Both are called for switches that the user asked for. */
  onApplied(lang: string, details: LanguageSwitchDetails): void
  onFailed(lang: string, details: LanguageSwitchDetails): void
}

const ACKNOWLEDGEMENT_WAIT = 5000
const MOST_ATTEMPTS = 3

export type LanguageSync = ReturnType<typeof createLanguageSync>

/**
 * Switches the language of the live transcript. The service acknowledges a switch by its number; after a new connection
 * it is told the language again, and audio waits for the answer.
 */
export function createLanguageSync({ initialLang, onApplied, onFailed }: LanguageSyncOptions) {
  let issued = 0
  let requested = { lang: initialLang, seq: 0 }
  let applied = initialLang
  /** The switch that the user waits for. */
  let userSwitch: { from: string; at: number; attempts: number; failure?: object } | null = null
  let attempts = 0
  let isHolding = false
  let isDisposed = false
  let acknowledgementTimer: ReturnType<typeof setTimeout> | undefined
  let retryTimer: ReturnType<typeof setTimeout> | undefined
  let unsubscribe: (() => void) | undefined

  function clearTimers() {
    clearTimeout(acknowledgementTimer)
    clearTimeout(retryTimer)
  }

  function endHold() {
    if (isHolding) releaseAudioUplink()
    isHolding = false
  }

  function send() {
    if (isDisposed || !requested.seq) return
    unsubscribe ??= onMeetingMessage(receive)
    const isSent = sendLanguageChange(requested.lang, requested.seq)
    attempts++
    if (userSwitch) userSwitch.attempts++
    if (!isSent) return fail('disconnected')
    acknowledgementTimer = setTimeout(() => {
      console.warn(`[TranscriptLanguage] 等待语言确认超时 lang=${requested.lang} seq=${requested.seq}`)
      fail('ack_timeout')
    }, ACKNOWLEDGEMENT_WAIT)
  }

  function fail(reason: string, errorCode?: number) {
    if (userSwitch) userSwitch.failure = { reason, ...(errorCode !== undefined && { errorCode }) }
    clearTimers()
    endHold()
    if (attempts < MOST_ATTEMPTS) {
      retryTimer = setTimeout(send, 1000 * attempts)
      return
    }
    attempts = 0
    const details = endUserSwitch()
    if (details) onFailed(requested.lang, details)
    else console.warn(`[TranscriptLanguage] 补发语言设置失败 lang=${requested.lang} seq=${requested.seq}`)
  }

  function endUserSwitch(): LanguageSwitchDetails | null {
    if (!userSwitch) return null
    const { from, at, attempts, failure } = userSwitch
    userSwitch = null
    const { lang, seq: languageSeq } = requested
    return { lang, fromLang: from, languageSeq, attempts, elapsedMs: Date.now() - at, ...failure }
  }

  const receive: Parameters<typeof onMeetingMessage>[0] = (code, message) => {
    if (isDisposed || !isLanguageMessage(message)) return
    if (!requested.seq || message.languageSeq !== requested.seq) return
    const { lang, seq } = requested
    if (message.type === 'languageChangeFailed') {
      console.warn(`[TranscriptLanguage] 切换语言失败 code=${code} lang=${lang} seq=${seq}`, message.message)
      return fail('server_failed', code)
    }
    clearTimers()
    endHold()
    attempts = 0
    applied = lang
    const details = endUserSwitch()
    if (details) onApplied(lang, details)
  }

  function reset(lang: string) {
    clearTimers()
    endHold()
    unsubscribe?.()
    unsubscribe = undefined
    issued = 0
    requested = { lang, seq: 0 }
    applied = lang
    attempts = 0
    userSwitch = null
  }

  return {
    /** The language to connect with: the newest one that was asked for. */
    getConnectLang: () => requested.lang,
    /** The language that the service acknowledged last. */
    getAppliedLang: () => applied,
    request(lang: string) {
      if (isDisposed || !lang || lang === requested.lang) return
      clearTimers()
      userSwitch = requested.lang ? { from: applied, at: Date.now(), attempts: 0 } : null
      requested = { lang, seq: ++issued }
      attempts = 0
      send()
    },
    /** Call it after each successful connection. */
    onConnected() {
      if (isDisposed || !requested.seq) return
      clearTimers()
      attempts = 0
      holdAudioUplink()
      isHolding = true
      send()
    },
    /** Begins anew with a recording in this language. */
    reset,
    dispose() {
      if (isDisposed) return
      reset(requested.lang)
      isDisposed = true
    },
  }
}
