import { Check, X } from 'lucide-react'
import { useSyncExternalStore } from 'react'
import { useTranslate } from '../../../shell/i18n.ts'
import { Avatar } from '../../../ui/controls/Avatar.tsx'
import { Icon } from '../../../ui/Icon.tsx'
import { addStyles } from '../../../ui/styleRoot.ts'
import { subscribeFieldRefs } from '../../core/index.ts'
import { getPerson, listPersons } from '../cells/persons.ts'
import { type ChoiceKey, findByName, leavesCell, PickerSearch, usePickerSearch } from './PickerSearch.tsx'
import pickerStyles from './picker.css?inline'

addStyles(pickerStyles)

interface PersonInputProps {
  /** The chosen people's ids. */
  value: readonly string[]
  multiple: boolean
  /** What is searched from the start. */
  typed?: string
  onChange(value: string[]): void
  onDone(key?: ChoiceKey): void
}

/** Chooses people from the contacts. */
export function PersonInput({ value, multiple, typed, onChange, onDone }: PersonInputProps) {
  const translate = useTranslate()
  const persons = useSyncExternalStore(subscribeFieldRefs, listPersons)
  const search = usePickerSearch(typed)
  const shown = findByName(persons, search.text)
  const current = Math.min(search.row, shown.length - 1)
  const nameOf = (id: string) => getPerson(id)?.name ?? translate('memo.database.person.unknown')

  function choose(id: string, key?: ChoiceKey) {
    const others = multiple ? value.filter(each => each !== id) : []
    const isRemoved = multiple && value.includes(id) && !leavesCell(key)
    onChange(isRemoved ? others : [...others, id])
    search.searchFor('')
    if (!multiple || leavesCell(key)) onDone(key)
  }

  function onChoose(key: ChoiceKey) {
    if (shown[current]) choose(shown[current].id, key)
    else if (!search.text.trim()) onDone(key)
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
              onClick={() => {
                onChange(value.filter(each => each !== id))
                search.searchFor('')
              }}
            >
              <Icon icon={X} size={12} />
            </button>
          </span>
        ))}
        <PickerSearch
          search={search}
          label={translate('memo.database.person.search')}
          rowCount={shown.length}
          value={value}
          multiple={multiple}
          onChange={onChange}
          onChoose={onChoose}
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
