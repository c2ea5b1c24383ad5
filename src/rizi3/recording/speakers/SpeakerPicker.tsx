import { Search } from 'lucide-react'
import { useState } from 'react'
import { useTranslate } from '../../shell/i18n.ts'
import type { Contact } from '../../shell/services/contacts.ts'
import { Checkbox } from '../../ui/controls/Checkbox.tsx'
import { TextField } from '../../ui/controls/TextField.tsx'
import { Icon } from '../../ui/Icon.tsx'
import { Popover } from '../../ui/overlays/Popover.tsx'
import { MentionSuggestionItem } from '../../ui/people/MentionSuggestionItem.tsx'

interface SpeakerPickerProps {
  anchor: Element
  persons: readonly Contact[]
  selectedId?: string
  /** Whether it can be said of one sentence alone. */
  offersScope?: boolean
  onSelect(person: Contact, onlyThis: boolean): void
  onClose(): void
}

/** Asks who speaks. */
export function SpeakerPicker(props: SpeakerPickerProps) {
  const { anchor, persons, selectedId, offersScope = false, onSelect, onClose } = props
  const translate = useTranslate()
  const [query, setQuery] = useState('')
  const [onlyThis, setOnlyThis] = useState(false)
  const found = persons.filter(person => matches(person, query.trim().toLowerCase()))
  const [active, setActive] = useState(() =>
    Math.max(
      0,
      persons.findIndex(({ id }) => id === selectedId),
    ),
  )
  const current = Math.min(active, found.length - 1)
  const choose = (person: Contact | undefined) => {
    if (!person) return
    onSelect(person, onlyThis)
    onClose()
  }

  return (
    <Popover
      open
      anchor={anchor}
      isAnchorTrigger
      label={translate('memo.meeting.speaker.choose')}
      className="meeting-speaker-picker"
      onOpenChange={open => open || onClose()}
    >
      <div className="meeting-speaker-search">
        <Icon icon={Search} size={16} className="meeting-speaker-search-icon" />
        <TextField
          label={translate('memo.meeting.speaker.search')}
          hideLabel
          placeholder={translate('memo.meeting.speaker.search')}
          value={query}
          onChange={event => {
            setQuery(event.target.value)
            setActive(0)
          }}
          onKeyDown={event => {
            const step = { ArrowDown: 1, ArrowUp: -1 }[event.key]
            if (step) setActive((current + step + found.length) % Math.max(1, found.length))
            else if (event.key === 'Enter') choose(found[current])
            else return
            event.preventDefault()
          }}
        />
      </div>
      <div
        role="listbox"
        aria-label={translate('memo.meeting.speaker.choose')}
        className="meeting-speaker-people"
      >
        {found.map((person, index) => (
          <MentionSuggestionItem
            key={person.id}
            person={person}
            isSelected={index === current}
            onClick={choose}
          />
        ))}
        {!found.length && <p className="meeting-speaker-none">{translate('memo.meeting.speaker.none')}</p>}
      </div>
      {offersScope && (
        <Checkbox checked={onlyThis} onChange={event => setOnlyThis(event.target.checked)}>
          {translate('memo.meeting.speaker.only.sentence')}
        </Checkbox>
      )}
    </Popover>
  )
}

function matches({ label, searchInfo }: Contact, query: string): boolean {
  const spellings = [
    label,
    searchInfo?.alias,
    searchInfo?.nameCompleteSpelling,
    searchInfo?.nameinitialString,
  ]
  return spellings.some(spelling => spelling?.toLowerCase().includes(query))
}
