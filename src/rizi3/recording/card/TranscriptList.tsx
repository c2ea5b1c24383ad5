import { ChevronDown } from 'lucide-react'
import { type CSSProperties, memo, useLayoutEffect, useMemo, useRef, useState } from 'react'
import { isSameList } from '../../../common/isSameList.ts'
import { useTranslate } from '../../shell/i18n.ts'
import { Icon } from '../../ui/Icon.tsx'
import { addStyles } from '../../ui/styleRoot.ts'
import { SpeakerPicker } from '../speakers/SpeakerPicker.tsx'
import { type SpeakerPerson, speakerColor, speakerOf } from '../speakers/speakers.ts'
import { usePersonDirectory } from '../speakers/usePersonDirectory.ts'
import { isInterim, isSentence, type TranscriptMessage } from '../transcript/messages.ts'
import listStyles from './TranscriptList.css?inline'
import { formatDuration } from './time.ts'

addStyles(listStyles, 'blocks')

/** Sentences that are laid out together. The browser skips the groups that are out of view. */
const GROUP = 50

export type AssignSpeaker = (sentence: TranscriptMessage, person: SpeakerPerson, onlyThis: boolean) => void

interface TranscriptListProps {
  messages: readonly TranscriptMessage[]
  /** What is being said and may still change. */
  interim?: readonly TranscriptMessage[]
  /** Follows the end while the reader hasn't scrolled up. */
  active?: boolean
  showsSpeakers?: boolean
  /** Without it, the names of the speakers are only shown. */
  onAssignSpeaker?: AssignSpeaker
}

/** What was said, sentence by sentence, with who said it. */
export function TranscriptList({
  messages,
  interim = [],
  active = false,
  showsSpeakers = true,
  onAssignSpeaker,
}: TranscriptListProps) {
  const list = useRef<HTMLDivElement>(null)
  const followsEnd = useRef(true)
  const [picked, setPicked] = useState<{ sentence: TranscriptMessage; anchor: Element } | null>(null)
  const { persons, personMap } = usePersonDirectory(showsSpeakers)
  const shownPersons = showsSpeakers ? personMap : null

  // biome-ignore lint/correctness/useExhaustiveDependencies: new words move the end
  useLayoutEffect(() => {
    const element = list.current
    if (active && element && followsEnd.current) element.scrollTop = element.scrollHeight
  }, [active, messages, interim])

  const assign = useRef<(sentence: TranscriptMessage, anchor: Element) => void>(null)
  assign.current = (sentence, anchor) =>
    setPicked(current => (current?.sentence === sentence ? null : { sentence, anchor }))
  const canAssign = onAssignSpeaker !== undefined
  const choose = useMemo(
    () =>
      canAssign
        ? (...picked: Parameters<NonNullable<typeof assign.current>>) => assign.current!(...picked)
        : undefined,
    [canAssign],
  )

  return (
    <div
      ref={list}
      className="meeting-transcript"
      data-selectable-text=""
      onScroll={({ currentTarget: { scrollTop, scrollHeight, clientHeight } }) => {
        followsEnd.current = scrollHeight - scrollTop - clientHeight < 24
      }}
    >
      <Sentences messages={messages} persons={shownPersons} onChoose={choose} picked={picked?.sentence} />
      {interim.map((message, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: there is one at most
        <Sentence key={index} sentence={message} persons={shownPersons} />
      ))}
      {picked && (
        <SpeakerPicker
          anchor={picked.anchor}
          persons={persons}
          selectedId={picked.sentence.userId}
          offersScope={messages.every(message => !isSentence(message) || message.segmentId)}
          onSelect={(person, onlyThis) => onAssignSpeaker?.(picked.sentence, person, onlyThis)}
          onClose={() => setPicked(null)}
        />
      )}
    </div>
  )
}

interface SentenceProps {
  /** Null where nobody is named. */
  persons: ReadonlyMap<string, string> | null
  onChoose?(sentence: TranscriptMessage, anchor: Element): void
}

/** Everything that is written down. It stays as it is while somebody speaks. */
const Sentences = memo(function Sentences({
  messages,
  picked,
  ...props
}: SentenceProps & { messages: readonly TranscriptMessage[]; picked?: TranscriptMessage }) {
  const groups = Array.from({ length: Math.ceil(messages.length / GROUP) }, (_, index) =>
    messages.slice(index * GROUP, (index + 1) * GROUP),
  )
  return groups.map((group, index) => (
    <SentenceGroup
      // biome-ignore lint/suspicious/noArrayIndexKey: sentences are only added at the end
      key={index}
      sentences={group}
      picked={picked && group.includes(picked) ? picked : undefined}
      {...props}
    />
  ))
})

const SentenceGroup = memo(
  function SentenceGroup({
    sentences,
    picked,
    ...props
  }: SentenceProps & { sentences: readonly TranscriptMessage[]; picked?: TranscriptMessage }) {
    return (
      <div className="meeting-transcript-group">
        {sentences.map((sentence, index) => (
          <Sentence
            // biome-ignore lint/suspicious/noArrayIndexKey: ids may be missing, and repeat after a reconnect
            key={index}
            sentence={sentence}
            isPicked={sentence === picked}
            {...props}
          />
        ))}
      </div>
    )
  },
  (before, now) =>
    before.persons === now.persons &&
    before.onChoose === now.onChoose &&
    before.picked === now.picked &&
    isSameList(before.sentences, now.sentences),
)

function Sentence({
  sentence,
  persons,
  onChoose,
  isPicked = false,
}: SentenceProps & { sentence: TranscriptMessage; isPicked?: boolean }) {
  const translate = useTranslate()
  const name = persons && speakerOf(sentence, persons)
  const style = { '--speaker': speakerColor(sentence) } as CSSProperties
  return (
    <div className="meeting-sentence">
      <div className="meeting-sentence-speaker">
        {onChoose ? (
          <button
            type="button"
            style={style}
            aria-haspopup="dialog"
            aria-expanded={isPicked}
            data-no-native-focus=""
            onClick={event => onChoose(sentence, event.currentTarget)}
          >
            {name ?? translate('memo.meeting.speaker.unknown')}
            <Icon icon={ChevronDown} size={14} />
          </button>
        ) : (
          name && <span style={style}>{name}</span>
        )}
        <time>{formatDuration((sentence.speakAt ?? 0) / 1000)}</time>
      </div>
      <p className={isInterim(sentence) ? 'is-interim' : undefined}>{sentence.text}</p>
    </div>
  )
}
