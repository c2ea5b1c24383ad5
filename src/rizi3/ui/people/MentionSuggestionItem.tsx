import { useLayoutEffect, useRef } from 'react'
import type { Contact } from '../../shell/services/contacts.ts'
import { Avatar } from '../controls/Avatar.tsx'
import { addStyles } from '../styleRoot.ts'
import itemStyles from './MentionSuggestionItem.css?inline'

addStyles(itemStyles)

interface MentionSuggestionItemProps {
  person: Contact
  isSelected: boolean
  onClick(person: Contact): void
}

/** A person in a list to choose from. The focus may stay in the text: the selected row only looks so. */
export function MentionSuggestionItem({ person, isSelected, onClick }: MentionSuggestionItemProps) {
  const row = useRef<HTMLDivElement>(null)
  useLayoutEffect(() => {
    if (isSelected) row.current!.scrollIntoView({ block: 'nearest' })
  }, [isSelected])

  return (
    // biome-ignore lint/a11y/useKeyWithClickEvents: the list around it takes the keys
    // biome-ignore lint/a11y/useFocusableInteractive: the focus stays in the text
    <div
      ref={row}
      role="option"
      aria-selected={isSelected}
      className={`mention-suggestion-item ${isSelected ? 'mention-suggestion-item--selected' : ''}`}
      onClick={() => onClick(person)}
    >
      <Avatar name={person.label} src={person.avatar} size={24} decorative />
      <span className="mention-suggestion-item__name">{person.label}</span>
    </div>
  )
}
