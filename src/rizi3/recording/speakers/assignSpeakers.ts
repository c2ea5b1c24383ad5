import type * as Y from 'yjs'
import type { CardBlock } from '../card/cardBlock.ts'
import { annotateVoiceprint } from '../card/serverRequests.ts'
import type { TranscriptMessage } from '../transcript/messages.ts'
import {
  buildNameReplacer,
  renamesFor,
  replaceInSummaryJson,
  replaceSentences,
  type SpeakerAssignment,
  type SpeakerPerson,
  speakerKeyOf,
  withAssignedSpeaker,
} from './speakers.ts'

type Transcript = Y.Array<TranscriptMessage> | null

/** Names the speakers of a meeting: in its transcript and in its summary. */
function applySpeakerMatches(
  block: CardBlock,
  transcript: Transcript,
  list: readonly SpeakerAssignment[],
): void {
  if (!list.length || !transcript || !block.isEditable()) return
  const replace = buildNameReplacer(renamesFor(transcript.toArray(), list))
  replaceSentences(transcript, sentence => withAssignedSpeaker(sentence, list))
  const { summaryContent, summaryContentJSON } = block.attributes()
  const renamed = replace(summaryContent ?? '')
  if (renamed === (summaryContent ?? '')) return
  block.write({
    summaryContent: renamed,
    ...(summaryContentJSON && { summaryContentJSON: replaceInSummaryJson(summaryContentJSON, replace) }),
  })
}

/** Says who spoke: in one sentence, or wherever this voice speaks. The service learns the voice from it. */
export function assignTranscriptSpeaker(
  block: CardBlock,
  transcript: Transcript,
  sentence: TranscriptMessage,
  { id: userId, label: userName }: SpeakerPerson,
  segmentOnly: boolean,
): void {
  if (!transcript || !block.isEditable()) return
  const isKnown = sentence.userId === userId
  const before = sentence.userId && { prevUserId: sentence.userId }
  const { segmentId } = sentence
  if (segmentOnly) {
    if (!segmentId) return
    replaceSentences(transcript, each =>
      each.segmentId === segmentId ? { ...each, speakerId: userId, userId, userName } : each,
    )
    if (!isKnown) annotateVoiceprint([{ segmentId, userId, ...before }])
    return
  }
  const matchSpeaker = speakerKeyOf(sentence)
  applySpeakerMatches(block, transcript, [{ matchSpeaker, userId, userName }])
  const sample = block.attributes().speakerMatchList?.find(({ speaker }) => speaker === matchSpeaker)
  if (sample?.audioUrl && !isKnown) annotateVoiceprint([{ userId, audioUrl: sample.audioUrl, ...before }])
}

/** Takes over what the user has said in the dialog of all speakers. */
export function finishSpeakerMatching(
  block: CardBlock,
  transcript: Transcript,
  list: readonly { speaker: string; userId: string; userName: string }[],
): void {
  const known = block.attributes().speakerMatchList ?? []
  applySpeakerMatches(
    block,
    transcript,
    list.map(({ speaker: matchSpeaker, ...person }) => ({ matchSpeaker, ...person })),
  )
  annotateVoiceprint(
    list.flatMap(({ speaker, userId }) => {
      const sample = known.find(each => each.speaker === speaker)
      if (!sample?.audioUrl || sample.userId === userId) return []
      return [{ userId, audioUrl: sample.audioUrl, ...(sample.userId && { prevUserId: sample.userId }) }]
    }),
  )
}
