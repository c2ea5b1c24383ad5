import { ChevronDown } from 'lucide-react'
import { Icon } from '../../../ui/Icon.tsx'
import { Menu } from '../../../ui/menu/Menu.tsx'
import { MenuContent } from '../../../ui/menu/MenuContent.tsx'
import { MenuItemRadio } from '../../../ui/menu/MenuItemCheck.tsx'

interface PlainSelectProps {
  label: string
  value: string
  options: readonly { value: string; label: string }[]
  onChange(value: string): void
}

/** A choice that looks like a word of the sentence around it. */
export function PlainSelect({ label, value, options, onChange }: PlainSelectProps) {
  const chosen = options.find(option => option.value === value)
  return (
    <Menu
      trigger={
        <button type="button" className="grid-plain-select" aria-label={`${label}: ${chosen?.label ?? ''}`}>
          <span>{chosen?.label ?? value}</span>
          <Icon icon={ChevronDown} size={14} />
        </button>
      }
    >
      <MenuContent>
        {options.map(option => (
          <MenuItemRadio
            key={option.value}
            checked={option.value === value}
            onClick={() => onChange(option.value)}
          >
            {option.label}
          </MenuItemRadio>
        ))}
      </MenuContent>
    </Menu>
  )
}
