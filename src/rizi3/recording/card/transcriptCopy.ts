import { translate } from '../../shell/i18n.ts'
import { speakerOf } from '../speakers/speakers.ts'
import type { TranscriptMessage } from '../transcript/messages.ts'
import { formatDuration } from './time.ts'

/** A transcript for the clipboard. It is made from the sentences: what is out of view may not be drawn. */
export function transcriptAsText(
  sentences: readonly TranscriptMessage[],
  persons: ReadonlyMap<string, string>,
): string {
  return sentences
    .map(sentence => {
      const name = speakerOf(sentence, persons) ?? translate('memo.meeting.speaker.unknown')
      return `${name} ${formatDuration((sentence.speakAt ?? 0) / 1000)}\n${sentence.text ?? ''}`
    })
    .join('\n\n')
}
