import { SETTINGS } from '../settings.ts'
import { RecordingNoticeKind } from '../status.ts'

interface Levels {
  frame: number
  microphone: number
  system: number
  /** How much sound the frame holds, in ms. */
  duration: number
}

/** Tells when a recording has only recorded silence, or speech that gave no text, for so long that it should pause. */
export class AutoPause {
  private silence = 0
  private withoutText = 0
  private lastMicrophone = 0
  private lastSystem = 0
  private lastProgress: unknown

  /** Takes the loudness of every frame. */
  hear({ frame, microphone, system, duration }: Levels, now = Date.now()) {
    const isMicrophoneActive = microphone >= SETTINGS.voiceLevel
    const isSystemActive = system >= SETTINGS.systemLevel
    if (isMicrophoneActive) this.lastMicrophone = now
    if (isSystemActive) this.lastSystem = now
    const isVoiced = frame >= SETTINGS.voiceLevel || isMicrophoneActive || isSystemActive
    this.silence = isVoiced ? 0 : this.silence + duration
  }

  /**
   * Looks every `SETTINGS.autoPauseCheck` ms. `progress` changes with every text, and is undefined while the connection
   * can't be expected to give any: before its first text, and without a connection.
   */
  check(progress: unknown, now = Date.now()): { kind: RecordingNoticeKind; seconds: number } | null {
    const lastSound = Math.max(this.lastMicrophone, this.lastSystem)
    const isSoundRecent = lastSound > 0 && now - lastSound < 2 * SETTINGS.autoPauseCheck
    if (progress === undefined || !isSoundRecent || progress !== this.lastProgress) this.withoutText = 0
    else this.withoutText += SETTINGS.autoPauseCheck
    this.lastProgress = progress
    const isSilent = this.silence >= SETTINGS.autoPause
    if (!isSilent && this.withoutText < SETTINGS.autoPause) return null
    const kind = isSilent ? RecordingNoticeKind.SILENCE_PAUSED : RecordingNoticeKind.NO_SPEECH_PAUSED
    const seconds = Math.floor((isSilent ? this.silence : this.withoutText) / 1000)
    console.log('[useAudioRecorder] 自动暂停', {
      reason: isSilent ? 'SILENCE' : 'NO_SPEECH',
      silentSec: this.silence / 1000,
      noTranscriptSec: this.withoutText / 1000,
    })
    return { kind, seconds }
  }
}
