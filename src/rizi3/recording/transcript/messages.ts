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
  /** Language messages only. */
  type?: string
  languageSeq?: number
}

/** Stands in transcripts for a voice that the service couldn't tell. */
export const UNIDENTIFIED_SPEAKER = 'Unknown speaker'

export const isSentence = ({ code }: TranscriptMessage) => code === TranscriptMessageCode.SENTENCE
export const isInterim = ({ code }: TranscriptMessage) => code === TranscriptMessageCode.INTERIM

/** Whether the message answers a language switch. */
export function isLanguageMessage({ type }: TranscriptMessage): boolean {
  return type === 'languageChanged' || type === 'languageChangeFailed'
}
