import { Check, X } from 'lucide-react'
import { type KeyboardEvent, useState, useSyncExternalStore } from 'react'
import { useTranslate } from '../../../shell/i18n.ts'
import { Avatar } from '../../../ui/controls/Avatar.tsx'
import { Icon } from '../../../ui/Icon.tsx'
import { addStyles } from '../../../ui/styleRoot.ts'
import { subscribeFieldRefs } from '../../core/index.ts'
import { getPerson, listPersons } from '../cells/persons.ts'
import pickerStyles from './picker.css?inline'
import { nextRow } from './SelectInput.tsx'

addStyles(pickerStyles)

interface PersonInputProps {
  /** The chosen people's ids. */
  value: readonly string[]
  multiple: boolean
  onChange(value: string[]): void
  onDone(): void
}

/** Chooses people from the contacts. */
export function PersonInput({ value, multiple, onChange, onDone }: PersonInputProps) {
  const translate = useTranslate()
  const persons = useSyncExternalStore(subscribeFieldRefs, listPersons)
  const [search, setSearch] = useState('')
  /** The row that Enter chooses: none until somebody searches, or goes there with the arrows. */
  const [active, setActive] = useState(-1)
  const wanted = search.trim().toLowerCase()
  const shown = persons.filter(person => person.name.toLowerCase().includes(wanted))
  const current = Math.min(active, shown.length - 1)
  const nameOf = (id: string) => getPerson(id)?.name ?? translate('memo.database.person.unknown')

  function choose(id: string) {
    const others = multiple ? value.filter(each => each !== id) : []
    onChange(multiple && value.includes(id) ? others : [...others, id])
    setSearch('')
    setActive(-1)
    if (!multiple) onDone()
  }

  function onKeyDown(event: KeyboardEvent) {
    if (event.nativeEvent.isComposing || event.keyCode === 229) return
    if (event.key === 'Enter') {
      event.preventDefault()
      if (shown[current]) choose(shown[current].id)
      else if (!wanted) onDone()
    } else if (event.key === 'ArrowDown' || event.key === 'ArrowUp') {
      event.preventDefault()
      const { length } = shown
      if (length) setActive(nextRow(event.key, current, length))
    } else if (event.key === 'Backspace' && !search && multiple && value.length) {
      onChange(value.slice(0, -1))
    }
  }

  return (
    <div className="grid-picker">
      <div className="grid-picker-head">
        {value.map(id => (
          <span key={id} className="grid-person-chip">
            <Avatar name={nameOf(id)} src={getPerson(id)?.avatarUrl} size={20} decorative />
            {nameOf(id)}
            <button
              type="button"
              aria-label={`${translate('common.delete.label')}: ${nameOf(id)}`}
              onClick={() => onChange(value.filter(each => each !== id))}
            >
              <Icon icon={X} size={12} />
            </button>
          </span>
        ))}
        <input
          // biome-ignore lint/a11y/noAutofocus: it opens because somebody edits the cell
          autoFocus
          value={search}
          placeholder={value.length ? undefined : translate('memo.database.person.search')}
          aria-label={translate('memo.database.person.search')}
          onChange={event => {
            setSearch(event.target.value)
            setActive(event.target.value.trim() ? 0 : -1)
          }}
          onKeyDown={onKeyDown}
        />
      </div>
      <div className="grid-picker-body">
        {shown.map((person, row) => (
          <div key={person.id} className="grid-picker-row" data-active={row === current}>
            <button type="button" aria-pressed={value.includes(person.id)} onClick={() => choose(person.id)}>
              <Avatar name={person.name} src={person.avatarUrl} color={person.color} size={24} decorative />
              {person.name}
              {value.includes(person.id) && <Icon icon={Check} size={16} />}
            </button>
          </div>
        ))}
        {!shown.length && <p>{translate('common.empty.label')}</p>}
      </div>
    </div>
  )
}
