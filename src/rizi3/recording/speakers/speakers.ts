import type { JSONContent } from '@tiptap/core'
import type * as Y from 'yjs'
import { personColor } from '../../ui/controls/personColor.ts'
import { asTranscriptMessage, type TranscriptMessage, UNIDENTIFIED_SPEAKER } from '../transcript/messages.ts'

/** A voice of a recording, as the service tells it apart, with a sample to listen to. */
export interface SpeakerMatch {
  speaker: string
  userId?: string
  userName?: string
  audioUrl?: string
  /** In ms. */
  audioDuration?: number
}

export interface SpeakerPerson {
  id: string
  label: string
}

type Speaker = Pick<TranscriptMessage, 'userId' | 'userName' | 'speaker' | 'speakerId'>

/** Tells the voices of a transcript apart. */
export function speakerKeyOf({ speaker, speakerId }: Speaker): string {
  return speaker || speakerId || UNIDENTIFIED_SPEAKER
}

/** The voice that is named as a whole. A sentence that was corrected alone belongs to none. */
export function voiceOf(message: TranscriptMessage): string | undefined {
  return message.isSpeakerCorrected ? undefined : speakerKeyOf(message)
}

/** Who says a sentence, or null when nobody knows. */
export function speakerOf(sentence: Speaker, persons: ReadonlyMap<string, string>): string | null {
  const key = speakerKeyOf(sentence)
  const name = speakerDisplayName({ ...sentence, speaker: key }, persons, key)
  return name === UNIDENTIFIED_SPEAKER ? null : name
}

/** What a transcript calls whoever speaks. */
export function speakerDisplayName(
  { userId, userName, speaker }: Speaker,
  persons: ReadonlyMap<string, string>,
  fallback: string = UNIDENTIFIED_SPEAKER,
): string {
  return (userId && persons.get(userId)) || userName || speaker || userId || fallback
}

/** People have their colour; a voice without a name is quiet. */
export function speakerColor({ userId }: Pick<TranscriptMessage, 'userId'>): string | undefined {
  return userId ? personColor(userId) : undefined
}

/** The voices of a meeting, with the people whom the transcript names for them meanwhile. */
export function knownSpeakers(
  list: readonly SpeakerMatch[] | null,
  messages: readonly TranscriptMessage[],
): SpeakerMatch[] {
  const rows = Array.isArray(list) ? (list as (SpeakerMatch | null)[]) : []
  return rows.flatMap(row => {
    if (typeof row?.speaker !== 'string') return []
    // The first sentence counts: older builds didn't mark those that were corrected alone.
    const first = messages.find(message => voiceOf(message) === row.speaker)
    return first?.userId ? { ...row, userId: first.userId, userName: first.userName } : row
  })
}

/** Replaces names in a text in one pass, so that two people can swap theirs. Longer names come before their parts. */
export function buildNameReplacer(
  renames: readonly { from: string; to: string }[],
): (text: string) => string {
  // The service numbers voices: a bare number would hit every figure of the summary.
  const useful = renames.filter(({ from, to }) => from && from !== to && !/^\d+$/.test(from))
  if (!useful.length) return text => text
  const names = new Map(useful.map(({ from, to }) => [from, to]))
  const longestFirst = [...names.keys()].sort((one, other) => other.length - one.length)
  const literal = longestFirst.map(name => name.replace(/[\\^$.*+?()[\]{}|/-]/g, '\\$&'))
  const pattern = new RegExp(`(^|[^A-Za-z0-9_])(${literal.join('|')})(?![A-Za-z0-9_])`, 'g')
  return text => text.replace(pattern, (_, before: string, name: string) => before + names.get(name))
}

/** The same document with every text passed through the function. */
export function replaceInSummaryJson(node: JSONContent, replace: (text: string) => string): JSONContent {
  return {
    ...node,
    ...(typeof node.text === 'string' && { text: replace(node.text) }),
    ...(Array.isArray(node.content) && {
      content: node.content.map(each => replaceInSummaryJson(each, replace)),
    }),
  }
}

type Person = Pick<TranscriptMessage, 'userId' | 'userName'>

/** Names speakers anew: whom it answers for a sentence is its speaker from now on. */
export type AssignPerson = (sentence: TranscriptMessage) => Person | undefined

/** The old names that an assignment replaces in the summary. A few corrected sentences take no name from others. */
export function renamesFor(messages: readonly TranscriptMessage[], assign: AssignPerson) {
  const names = new Map<string, string>()
  const kept = new Set(messages.filter(message => !assign(message)).map(({ userName }) => userName))
  for (const message of messages) {
    const to = assign(message)?.userName
    const { userName, speaker, speakerId, isSpeakerCorrected } = message
    const replaced = isSpeakerCorrected ? [!kept.has(userName) && userName] : [userName, speaker, speakerId]
    for (const name of replaced) if (to && name && name !== to) names.set(name, to)
  }
  return [...names].map(([from, to]) => ({ from, to }))
}

export function withSpeaker(message: TranscriptMessage, { userId, userName }: Person): TranscriptMessage {
  if (message.speakerId === userId && message.userId === userId) return message
  return { ...message, speakerId: userId, userId, userName }
}

/**
 * A new sentence with the name that somebody has given its voice since the recording began: the service doesn't know of
 * that, and numbers the voices of each recording anew.
 */
export function withKnownSpeaker(
  message: TranscriptMessage,
  sentences: readonly TranscriptMessage[],
): TranscriptMessage {
  const voice = speakerKeyOf(message)
  if (message.userId || voice === UNIDENTIFIED_SPEAKER) return message
  const last = sentences.findLast(each => voiceOf(each) === voice)
  return last?.userId ? withSpeaker(message, last) : message
}

/** Replaces shared sentences, which can only be written anew. */
export function replaceSentences(
  array: Y.Array<TranscriptMessage>,
  change: (sentence: TranscriptMessage) => TranscriptMessage,
): void {
  const replace = () => {
    const sentences = array.toArray()
    for (let index = sentences.length - 1; index >= 0; index--) {
      const sentence = asTranscriptMessage(sentences[index])
      const changed = sentence && change(sentence)
      if (!changed || changed === sentence) continue
      array.delete(index, 1)
      array.insert(index, [changed])
    }
  }
  if (array.doc) array.doc.transact(replace)
  else replace()
}
