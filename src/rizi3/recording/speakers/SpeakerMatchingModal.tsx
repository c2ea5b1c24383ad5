import { ChevronDown } from 'lucide-react'
import { type CSSProperties, useState } from 'react'
import { useTranslate } from '../../shell/i18n.ts'
import { Button } from '../../ui/controls/Button.tsx'
import { personColor } from '../../ui/controls/personColor.ts'
import { Icon } from '../../ui/Icon.tsx'
import { Dialog } from '../../ui/overlays/Dialog.tsx'
import { addStyles } from '../../ui/styleRoot.ts'
import { UNIDENTIFIED_SPEAKER } from '../transcript/messages.ts'
import { SpeakerClipPlayer } from './SpeakerClipPlayer.tsx'
import modalStyles from './SpeakerMatchingModal.css?inline'
import { SpeakerPicker } from './SpeakerPicker.tsx'
import { type SpeakerMatch, type SpeakerPerson, speakerColor, speakerOf } from './speakers.ts'
import { usePersonDirectory } from './usePersonDirectory.ts'

addStyles(modalStyles, 'blocks')

interface MatchedSpeaker {
  speaker: string
  userId: string
  userName: string
}

interface SpeakerMatchingModalProps {
  list: readonly SpeakerMatch[]
  onClose(): void
  onSubmit(matched: MatchedSpeaker[]): void
}

/** In the dialog, voices without a name are told apart as well. */
function voiceColor(speaker: string, userId: string | undefined): string | undefined {
  return speakerColor({ userId }) ?? (speaker === UNIDENTIFIED_SPEAKER ? undefined : personColor(speaker))
}

/** Asks who the voices of a meeting are, with a sample of each. */
export function SpeakerMatchingModal({ list, onClose, onSubmit }: SpeakerMatchingModalProps) {
  const translate = useTranslate()
  const { persons, personMap } = usePersonDirectory()
  /** What the user has chosen here; the service may go on filling in the others. */
  const [chosen, setChosen] = useState<Record<string, SpeakerPerson>>({})
  const [picker, setPicker] = useState<{ speaker: string; anchor: Element } | null>(null)
  const [playing, setPlaying] = useState<string | null>(null)
  const rows = list.map(row => {
    const person = chosen[row.speaker]
    return person ? { ...row, userId: person.id, userName: person.label } : row
  })
  const matched = rows.flatMap(({ speaker, userId, userName }) =>
    userId ? [{ speaker, userId, userName: personMap.get(userId) || userName || speaker }] : [],
  )

  return (
    <Dialog
      open
      onClose={onClose}
      title={
        matched.length
          ? translate('memo.meeting.speaker.matching')
          : translate('memo.meeting.speaker.unidentified.count', { count: rows.length })
      }
      actions={
        <>
          <Button onClick={onClose}>{translate('common.cancel.label')}</Button>
          <Button data-style="primary" disabled={!matched.length} onClick={() => onSubmit(matched)}>
            {translate('common.done.confirm.label')}
          </Button>
        </>
      }
    >
      <ul className="meeting-speakers">
        {rows.map(({ speaker, audioUrl, audioDuration, ...person }) => (
          <li key={speaker}>
            <Button
              data-style="ghost"
              className="meeting-speaker"
              style={{ '--speaker': voiceColor(speaker, person.userId) } as CSSProperties}
              aria-haspopup="dialog"
              aria-expanded={picker?.speaker === speaker}
              onClick={({ currentTarget }) =>
                setPicker(picker?.speaker === speaker ? null : { speaker, anchor: currentTarget })
              }
            >
              {speakerOf({ ...person, speaker }, personMap) ?? translate('memo.meeting.speaker.unknown')}
              <Icon icon={ChevronDown} size={14} />
            </Button>
            {audioUrl && (
              <SpeakerClipPlayer
                url={audioUrl}
                durationMs={audioDuration}
                isActive={playing === speaker}
                onPlay={() => setPlaying(speaker)}
              />
            )}
          </li>
        ))}
      </ul>
      {picker && (
        <SpeakerPicker
          anchor={picker.anchor}
          persons={persons}
          selectedId={rows.find(({ speaker }) => speaker === picker.speaker)?.userId}
          onSelect={person => setChosen({ ...chosen, [picker.speaker]: person })}
          onClose={() => setPicker(null)}
        />
      )}
    </Dialog>
  )
}
