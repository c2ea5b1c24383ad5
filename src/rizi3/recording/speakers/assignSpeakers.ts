import type * as Y from 'yjs'
import type { CardBlock } from '../card/cardBlock.ts'
import { annotateVoiceprint } from '../card/serverRequests.ts'
import { identityOf, readSentences } from '../transcript/cardTranscript.ts'
import type { TranscriptMessage } from '../transcript/messages.ts'
import {
  type AssignPerson,
  buildNameReplacer,
  knownSpeakers,
  renamesFor,
  replaceInSummaryJson,
  replaceSentences,
  type SpeakerPerson,
  speakerKeyOf,
  voiceOf,
  withSpeaker,
} from './speakers.ts'

type Transcript = Y.Array<TranscriptMessage> | null

/** Names speakers in the transcript and in the summary. */
function applySpeakerMatches(block: CardBlock, transcript: Transcript, assign: AssignPerson): void {
  if (!transcript || !block.isEditable()) return
  const { summaryContent, summaryContentJSON, transcriptContent } = block.attributes()
  const sentences = readSentences(block.document, block.cardId, transcriptContent)
  const replace = buildNameReplacer(renamesFor(sentences, assign))
  replaceSentences(transcript, sentence => {
    const person = assign(sentence)
    return person ? withSpeaker(sentence, person) : sentence
  })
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
  const person = { userId, userName }
  if (segmentOnly) {
    if (!segmentId) return
    const identity = identityOf(sentence)
    replaceSentences(transcript, each =>
      identityOf(each) === identity ? { ...withSpeaker(each, person), isSpeakerCorrected: true } : each,
    )
    if (!isKnown) annotateVoiceprint([{ segmentId, userId, ...before }])
    return
  }
  if (sentence.isSpeakerCorrected) {
    // Whoever was named by hand was somebody else, in all sentences that were corrected so.
    applySpeakerMatches(block, transcript, each =>
      each.isSpeakerCorrected && each.userId === sentence.userId ? person : undefined,
    )
    if (segmentId && !isKnown) annotateVoiceprint([{ segmentId, userId, ...before }])
    return
  }
  const voice = speakerKeyOf(sentence)
  applySpeakerMatches(block, transcript, each => (voiceOf(each) === voice ? person : undefined))
  const sample = knownSpeakers(block.attributes().speakerMatchList, []).find(
    ({ speaker }) => speaker === voice,
  )
  if (sample?.audioUrl && !isKnown) annotateVoiceprint([{ userId, audioUrl: sample.audioUrl, ...before }])
}

/** Takes over what the user has said in the dialog of all speakers. */
export function finishSpeakerMatching(
  block: CardBlock,
  transcript: Transcript,
  list: readonly { speaker: string; userId: string; userName: string }[],
): void {
  const known = knownSpeakers(block.attributes().speakerMatchList, [])
  applySpeakerMatches(block, transcript, sentence =>
    list.find(({ speaker }) => speaker === voiceOf(sentence)),
  )
  annotateVoiceprint(
    list.flatMap(({ speaker, userId }) => {
      const sample = known.find(each => each.speaker === speaker)
      if (!sample?.audioUrl || sample.userId === userId) return []
      return [{ userId, audioUrl: sample.audioUrl, ...(sample.userId && { prevUserId: sample.userId }) }]
    }),
  )
}
