/*
 * Stands in for speech recognition: it measures the loudness of the sound that a page streams and
 * reveals made-up sentences at the pace of the speaking. The socket maps last as long as a
 * connection, while a recording, kept by memo and card, outlives a lost one. Sound raises the
 * recording's counters, these decide between an interim message and a finished sentence, and a
 * normal close can hand over to `onEnd`.
 */
import type { IncomingMessage } from 'node:http'
import type { WebSocket } from 'ws'
import { TranscriptMessageCode } from '../../../src/rizi3/recording/transcript/messages.ts'
import { personOfToken } from '../../people.ts'
import { madeUpSentence } from './madeUp.ts'

/** How the transcript service treats a memo. */
export interface TranscriptConditions {
  /** Every new socket is closed with this code at once. */
  refuseWith: number | null
  /** Language switches are not answered. */
  holdLanguages: boolean
}

interface Recording {
  /** Heard sound, in ms. */
  heard: number
  sentences: number
  /** The words of the running sentence. */
  words: number
  silence: number
  lang: string
}

const SAMPLES_PER_MS = 16
/**
 * Root mean square on a scale from 0 to 1, so about 328 of 32768.
 */
const LOUD = 0.01
/** A pause of so many ms ends a sentence. */
const PAUSE = 700

/** Hears that somebody speaks, makes up what, and sends it as the real service does. */
export function createTranscripts(onEnd: (memo: string, cardId: string) => void) {
  const recordings = new Map<string, Recording>()
  const sockets = new Map<WebSocket, string>()
  /** Says a sentence on each socket. */
  const voices = new Map<WebSocket, (text?: string) => void>()
  const conditions = new Map<string, TranscriptConditions>()
  const conditionsOf = (memo: string) => conditions.get(memo) ?? { refuseWith: null, holdLanguages: false }
  const socketsOf = (memo: string) =>
    [...sockets].filter(([, each]) => each === memo).map(([socket]) => socket)

  return {
    setConditions(memo: string, change: Partial<TranscriptConditions>) {
      conditions.set(memo, { ...conditionsOf(memo), ...change })
    },

    close(memo: string, code: number) {
      for (const socket of socketsOf(memo)) socket.close(code)
    },

    /** Everybody who records for the memo hears a sentence, whatever the microphone does. */
    say(memo: string, text?: string) {
      for (const socket of socketsOf(memo)) voices.get(socket)?.(text)
    },

    cut(memo: string) {
      // Drops the connection without a close frame, so the close code is not 1000 and the
      // recording stays for a reconnect.
      for (const socket of socketsOf(memo)) socket.terminate()
    },

    accept(socket: WebSocket, request: IncomingMessage) {
      const parameters = new URL(request.url!, 'http://host').searchParams
      const [memo, cardId] = ['localId', 'cardId'].map(name => parameters.get(name) ?? '')
      const { refuseWith } = conditionsOf(memo)
      if (refuseWith) return socket.close(refuseWith)
      if (!personOfToken(parameters.get('token') ?? '')) return socket.close(4401, 'token expired')

      const key = `${memo}/${cardId}`
      // A new socket for the same memo and card continues the earlier count and times instead of
      // starting at zero.
      const recording = recordings.get(key) ?? { heard: 0, sentences: 0, words: 0, silence: 0, lang: 'en' }
      recording.lang = parameters.get('lang') ?? 'en'
      recordings.set(key, recording)
      sockets.set(socket, memo)
      const send = (message: object) => socket.send(JSON.stringify(message))
      send({ code: TranscriptMessageCode.STARTED })

      // Until `finish` counts up, interim messages and the final one share a `segmentId`: with
      // four sentences done, card `c` sends `c-4` by Speaker 2.
      const say = (code: number, text: string) =>
        send({
          code,
          text,
          segmentId: `${cardId}-${recording.sentences}`,
          speaker: `Speaker ${(recording.sentences % 3) + 1}`,
          speakerId: `voice-${(recording.sentences % 3) + 1}`,
          speakAt: Math.round(recording.heard),
          lang: recording.lang,
        })

      // The default text is picked anew at each call. Sending must come before counting, or the
      // sentence would go out under the next one's id.
      const finish = (text = madeUpSentence(recording.sentences, recording.lang)) => {
        say(TranscriptMessageCode.SENTENCE, text)
        recording.sentences++
        recording.words = 0
      }
      voices.set(socket, finish)

      socket.on('message', (data: Buffer, isBinary) => {
        if (isBinary) return hear(data)
        const { lang, languageSeq } = JSON.parse(data.toString())
        if (conditionsOf(memo).holdLanguages) return
        recording.lang = lang
        send({ code: 200, type: 'languageChanged', languageSeq })
      })
      socket.on('close', (code, reason) => {
        sockets.delete(socket)
        voices.delete(socket)
        // Only the page ends a recording; all else is a lost connection.
        if (code !== 1000) return
        recordings.delete(key)
        if (reason.toString() === 'generate') onEnd(memo, cardId)
      })

      function hear(frame: Buffer) {
        // Samples of 16 bits take two bytes: 3200 bytes are 1600 samples, or 100 ms.
        const duration = frame.length / 2 / SAMPLES_PER_MS
        recording.heard += duration
        const isLoud = loudness(frame) > LOUD
        recording.silence = isLoud ? 0 : recording.silence + duration
        // 300 ms of loud sound are worth one word, or two characters in Chinese and Japanese, so
        // 1000 ms reveal three words.
        if (isLoud) recording.words += duration / 300
        const text = madeUpSentence(recording.sentences, recording.lang)
        const isCjk = /^(zh|ja)/.test(recording.lang)
        // Splitting after the space keeps it with its word, so the joined parts give the text
        // unchanged.
        const parts = isCjk ? [...text] : text.split(/(?<= )/)
        const spoken = Math.floor(recording.words * (isCjk ? 2 : 1))
        // A pause counts only once something was spoken, or silence alone would produce sentences.
        // It sends the whole sentence, even if only part was revealed.
        if (spoken >= parts.length || (spoken && recording.silence > PAUSE)) {
          finish()
        } else if (spoken && isLoud) {
          say(TranscriptMessageCode.INTERIM, parts.slice(0, spoken).join(''))
        }
      }
    },
  }
}

/**
 * The loop bound skips an odd last byte, and the divisor of at least 1 makes an empty frame 0
 * instead of NaN.
 */
function loudness(frame: Buffer): number {
  let sum = 0
  for (let at = 0; at + 1 < frame.length; at += 2) sum += (frame.readInt16LE(at) / 32768) ** 2
  return Math.sqrt(sum / Math.max(1, frame.length / 2))
}
