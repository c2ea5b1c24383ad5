/** The values of the recording features that may be tuned. Times are in ms unless their name says otherwise. */
export const SETTINGS = {
  /** Samples per second of the audio that the transcript service gets. */
  sampleRate: 16_000,
  /** How much sound a recorder hands over, and so the most that a crash can take. */
  timeSlice: 1000,
  /** A recording waits this long for its live transcript to be connected. */
  transcriptHeadStart: 1000,
  /** What the recorder still owes when it is stopped comes within this time, or not at all. */
  lastChunkWait: 1000,
  /** Silence, or speech that gives no text, pauses the recording after this time. */
  autoPause: 300_000,
  autoPauseCheck: 2000,
  /** Loudness (RMS, 0 to 1) from which a buffer counts as speech, and as sound of the computer. */
  voiceLevel: 0.008,
  systemLevel: 0.004,
  microphoneRetryDelay: 500,
  backOff: { first: 1000, most: 30_000 },
  heartbeat: { interval: 3000, stale: 15_000 },
  /** A card whose recorder hasn't been heard for this long counts as interrupted. */
  interruptedAfter: 60_000,
  /** Longer than a meeting lasts. Who has been away since then won't go on with it. */
  recorderGoneAfter: 8 * 3_600_000,
  /** The share of a recording that its live transcript may miss and still stand for all of it. */
  mostLost: 0.02,
  /** Audio that may wait for the network or for the answer to a language switch, in bytes: 15 seconds. */
  mostHeld: 15 * 16_000 * 2,
  /** A summary that hasn't come by then has failed, whatever happened to whoever asked for it. */
  summaryWait: 600_000,
  /** How often the page looks whether the server has the memo as it is here. */
  savedCheck: 200,
  /** An upload whose outcome the host never tells is given up after this time. */
  uploadWait: 1_800_000,
} as const

/** Uploads that have failed so often wait for the user, the network or the next visit. */
export const MOST_ATTEMPTS = 4

/** How long to wait before the next attempt, by the number of attempts so far. */
export function backOffDelay(attempts: number): number {
  const { first, most } = SETTINGS.backOff
  return Math.min(most, first * 2 ** attempts)
}
