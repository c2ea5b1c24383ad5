import { speakerDisplayName, speakerKeyOf } from '../speakers/speakers.ts'
import type { TranscriptMessage } from '../transcript/messages.ts'
import { formatDuration } from './time.ts'

/** A transcript for the clipboard. It is made from the sentences: what is out of view may not be drawn. */
export function transcriptAsText(
  sentences: readonly TranscriptMessage[],
  persons: ReadonlyMap<string, string>,
): string {
  return sentences
    .map(sentence => {
      const key = speakerKeyOf(sentence)
      const name = speakerDisplayName({ ...sentence, speaker: key }, persons, key)
      return `${name} ${formatDuration((sentence.speakAt ?? 0) / 1000)}\n${sentence.text ?? ''}`
    })
    .join('\n\n')
}
