import type { JSONContent } from '@tiptap/core'
import type * as Y from 'yjs'
import { personColor } from '../../ui/controls/personColor.ts'
import { type TranscriptMessage, UNIDENTIFIED_SPEAKER } from '../transcript/messages.ts'

/** A voice of a recording, as the service tells it apart, with a sample to listen to. */
export interface SpeakerMatch {
  speaker: string
  userId?: string
  userName?: string
  audioUrl?: string
  /** In ms. */
  audioDuration?: number
}

export interface SpeakerAssignment {
  matchSpeaker: string
  userId: string
  userName: string
}

export interface SpeakerPerson {
  id: string
  label: string
}

/** Tells the voices of a transcript apart. */
export function speakerKeyOf({ speaker, speakerId }: TranscriptMessage): string {
  return speaker || speakerId || UNIDENTIFIED_SPEAKER
}

/** What a transcript calls whoever speaks. */
export function speakerDisplayName(
  { userId, userName, speaker }: Pick<TranscriptMessage, 'userId' | 'userName' | 'speaker'>,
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
  return (list ?? []).map(row => {
    const named = messages.find(message => message.userId && speakerKeyOf(message) === row.speaker)
    return named ? { ...row, userId: named.userId, userName: named.userName } : row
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

/** The old names in a transcript that an assignment replaces. */
export function renamesFor(messages: readonly TranscriptMessage[], list: readonly SpeakerAssignment[]) {
  const names = new Map<string, string>()
  for (const message of messages) {
    const match = matchFor(message, list)
    if (!match) continue
    for (const name of [message.userName, message.speaker, message.speakerId])
      if (name && name !== match.userName) names.set(name, match.userName)
  }
  return [...names].map(([from, to]) => ({ from, to }))
}

function matchFor(message: TranscriptMessage, list: readonly SpeakerAssignment[]) {
  const key = speakerKeyOf(message)
  return list.find(({ matchSpeaker }) => matchSpeaker === key)
}

/** The message with the person whom the list names for its voice. */
export function withAssignedSpeaker(message: TranscriptMessage, list: readonly SpeakerAssignment[]) {
  const match = matchFor(message, list)
  if (!match || (message.speakerId === match.userId && message.userId === match.userId)) return message
  const { userId, userName } = match
  return { ...message, speakerId: userId, userId, userName }
}

/** Replaces shared sentences, which can only be written anew. */
export function replaceSentences(
  array: Y.Array<TranscriptMessage>,
  change: (sentence: TranscriptMessage) => TranscriptMessage,
): void {
  const replace = () => {
    const sentences = array.toArray()
    for (let index = sentences.length - 1; index >= 0; index--) {
      const changed = change(sentences[index])
      if (changed === sentences[index]) continue
      array.delete(index, 1)
      array.insert(index, [changed])
    }
  }
  if (array.doc) array.doc.transact(replace)
  else replace()
}
