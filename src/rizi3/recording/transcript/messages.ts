/** What the transcript service says. A code of 400 or more is an error. */
export const TranscriptMessageCode = {
  STARTED: 100,
  INTERIM: 101,
  SENTENCE: 102,
  SPEAKER_IDENTIFIED: 103,
  MICROPHONE_CHECK: 104,
} as const

/** One message of the transcript service, and one sentence of a stored transcript. */
export interface TranscriptMessage {
  code: number
  /** Explains an error or a failed language switch. */
  message?: string
  text?: string
  /** Names the sentence. */
  segmentId?: string
  /** When it was said, in ms from the start of the recording. */
  speakAt?: number
  /** The service's name for the voice, such as "Speaker 2". */
  speaker?: string
  speakerId?: string
  /** The person matched to the voice. */
  userId?: string
  userName?: string
  lang?: string
  /** Somebody has named the speaker of this one sentence: it isn't renamed with the rest of the voice. */
  isSpeakerCorrected?: boolean
  /** Language messages only. */
  type?: string
  languageSeq?: number
}

const TEXTS: readonly string[] = [
  'message',
  'text',
  'segmentId',
  'speaker',
  'speakerId',
  'userId',
  'userName',
  'lang',
] satisfies (keyof TranscriptMessage)[]

/** What a server or another client calls a message, without values of the wrong kind. Null for anything else. */
export function asTranscriptMessage(value: unknown): TranscriptMessage | null {
  if (typeof value !== 'object' || value === null || Object.getPrototypeOf(value) !== Object.prototype)
    return null
  const isRight = ([name, content]: [string, unknown]) => {
    if (content === null || content === undefined) return true
    if (TEXTS.includes(name)) return typeof content === 'string'
    return name !== 'speakAt' || Number.isFinite(content)
  }
  const fields = Object.entries(value)
  // The very same object, by which lists know what has changed.
  if (fields.every(isRight)) return value as TranscriptMessage
  const corrected = fields.flatMap(field => {
    if (isRight(field)) return [field]
    const [name, content] = field
    return TEXTS.includes(name) && typeof content === 'number' ? [[name, String(content)]] : []
  })
  return Object.fromEntries(corrected) as TranscriptMessage
}

/** Stands in transcripts for a voice that the service couldn't tell. */
export const UNIDENTIFIED_SPEAKER = 'Unknown speaker'

export const isSentence = ({ code }: TranscriptMessage) => code === TranscriptMessageCode.SENTENCE
export const isInterim = ({ code }: TranscriptMessage) => code === TranscriptMessageCode.INTERIM

/** Whether the message answers a language switch. */
export function isLanguageMessage({ type }: TranscriptMessage): boolean {
  return type === 'languageChanged' || type === 'languageChangeFailed'
}
