import * as Y from 'yjs'
import { asTranscriptMessage, isSentence, type TranscriptMessage } from './messages.ts'

/** The transcripts of a memo's cards: by card id, an array of sentences. */
const TRANSCRIPTS = 'aiMeetingNotes'

type Sentences = Y.Array<TranscriptMessage>

/**
 * The shared sentences of a card. Ask anew before each write: when two clients begin a transcript at once, Yjs keeps one
 * of the arrays. Sentences in `transcriptContent`, of a copied or an old card, are taken over; without any, an array is
 * only made when `migrateOnly` is false.
 */
export function getTranscriptArray(
  document: Y.Doc | undefined,
  cardId: string,
  transcriptContent: unknown,
  migrateOnly: boolean,
): Sentences | null {
  if (!document || !cardId) return null
  const transcripts = document.getMap<Sentences>(TRANSCRIPTS)
  const known = transcripts.get(cardId)
  if (known instanceof Y.Array) return known
  const sentences = parseSentences(transcriptContent)
  if (migrateOnly && !sentences.length) return null
  document.transact(() => {
    const created: Sentences = new Y.Array()
    created.push(sentences)
    transcripts.set(cardId, created)
  })
  return transcripts.get(cardId) ?? null
}

/** The sentences in the JSON text of a card. */
export function parseSentences(transcriptContent: unknown): TranscriptMessage[] {
  try {
    const list = typeof transcriptContent === 'string' ? JSON.parse(transcriptContent) : null
    return Array.isArray(list) ? validSentences(list).filter(isSentence) : []
  } catch {
    return []
  }
}

/** Other clients may have stored anything. */
function validSentences(list: readonly unknown[]): TranscriptMessage[] {
  return list.flatMap(value => asTranscriptMessage(value) ?? [])
}

const NONE: TranscriptMessage[] = []

/** The sentences of a card as they are shown. Two people who correct a speaker at once leave the sentence twice. */
export function readSentences(
  document: Y.Doc | undefined,
  cardId: string,
  transcriptContent: unknown,
): TranscriptMessage[] {
  const shared = cardId && document?.getMap<Sentences>(TRANSCRIPTS).get(cardId)
  const sentences =
    shared instanceof Y.Array ? validSentences(shared.toArray()) : parseSentences(transcriptContent)
  const seen = new Set<string>()
  const unique = sentences.filter(sentence => {
    if (!sentence.segmentId) return true
    const identity = identityOf(sentence)
    return !seen.has(identity) && seen.add(identity)
  })
  return unique.length ? unique : NONE
}

/** A recording that is gone on with may begin with the same ids again. */
export const identityOf = ({ segmentId, speakAt, text }: TranscriptMessage): string =>
  JSON.stringify([segmentId, speakAt, text])

/** Calls back after each change of a card's sentences until the returned function is called. */
export function observeSentences(document: Y.Doc, cardId: string, changed: () => void): () => void {
  const transcripts = document.getMap<Sentences>(TRANSCRIPTS)
  let observed: Sentences | undefined
  const follow = () => {
    const current = transcripts.get(cardId)
    if (current === observed) return
    observed?.unobserve(changed)
    observed = current instanceof Y.Array ? current : undefined
    observed?.observe(changed)
  }
  const onMap = () => {
    follow()
    changed()
  }
  transcripts.observe(onMap)
  follow()
  return () => {
    transcripts.unobserve(onMap)
    observed?.unobserve(changed)
  }
}

/** Writes the sentences of a running recording, and brings back those that went down with an array that Yjs dropped. */
export class TranscriptWriter {
  private array: Sentences | null = null
  private written: TranscriptMessage[] = []
  /** How many sentences the meeting had before this recording. */
  private earlier = 0

  constructor(private readonly current: () => Sentences | null) {}

  /** Begins a new transcript, or goes on with the one that is there. */
  begin(keepsOld: boolean) {
    this.written = []
    this.array = this.current()
    if (!keepsOld && this.array?.length) this.array.delete(0, this.array.length)
    this.earlier = this.array?.length ?? 0
  }

  /** The sentences of this recording as they are now: people may have named who speaks. */
  get sentences(): TranscriptMessage[] {
    return validSentences(this.array?.toArray().slice(this.earlier) ?? [])
  }

  append(sentence: TranscriptMessage) {
    this.rescue()
    this.array?.push([sentence])
    this.written.push(sentence)
  }

  /** Looks once more at the end of a recording, when nothing more is written. */
  rescue() {
    const array = this.current()
    if (array === this.array) return
    const known = new Set(validSentences(array?.toArray() ?? []).map(identityOf))
    const missing = this.written.filter(sentence => !known.has(identityOf(sentence)))
    if (missing.length) array?.push(missing)
    this.array = array
  }
}
