import { Check, Trash2 } from 'lucide-react'
import { useEffect, useRef, useState } from 'react'
import { useTranslate } from '../../../shell/i18n.ts'
import { TextField } from '../../../ui/controls/TextField.tsx'
import { Icon } from '../../../ui/Icon.tsx'
import type { GridOption } from '../../core/index.ts'
import { OPTION_COLOR_NAMES, tagColors } from '../cells/optionColors.ts'
import { GridPopover } from '../popovers/GridPopover.tsx'
import type { PopoverAnchor } from '../popovers/popoverAnchor.ts'
import { saveBeforeLeaving } from '../saveBeforeLeaving.ts'

interface OptionMenuProps {
  anchor: PopoverAnchor
  option: GridOption
  /** Those of the other options. */
  names: readonly string[]
  onChange(changes: Partial<GridOption>): void
  onDelete(): void
  onClose(): void
}

/** Renames, recolours or deletes an option. A new name counts however the menu closes. */
export function OptionMenu({ anchor, option, names, onChange, onDelete, onClose }: OptionMenuProps) {
  const translate = useTranslate()
  const [typed, setTyped] = useState<string>()
  // A colleague may rename it meanwhile.
  const name = typed ?? option.name
  const isSettled = useRef(false)
  const isDuplicate = names.includes(name.trim())
  const isRenamed = name.trim() !== '' && name.trim() !== option.name && !isDuplicate
  const newName = isRenamed ? { name: name.trim() } : undefined
  const commit = useRef(() => true)
  commit.current = () => {
    if (newName && !isSettled.current) onChange(newName)
    return true
  }
  useEffect(() => saveBeforeLeaving(() => commit.current()), [])

  return (
    <GridPopover anchor={anchor} label={option.name} className="grid-option-menu" onClose={onClose}>
      <TextField
        label={translate('memo.database.option.name')}
        hideLabel
        value={name}
        error={isDuplicate ? translate('memo.database.option.name.duplicated') : undefined}
        onChange={event => setTyped(event.target.value)}
        onKeyDown={event => {
          if (event.key !== 'Enter') return
          // The button that gets the focus back would open the menu again.
          event.preventDefault()
          onClose()
        }}
      />
      <button
        type="button"
        className="richkit-menu-item is-destructive"
        onClick={() => {
          isSettled.current = true
          onDelete()
          onClose()
        }}
      >
        <Icon icon={Trash2} />
        {translate('common.delete.label')}
      </button>
      <p>{translate('memo.database.option.colors')}</p>
      {OPTION_COLOR_NAMES.map(color => (
        <button
          key={color}
          type="button"
          className="richkit-menu-item"
          aria-pressed={option.color === color}
          onClick={() => {
            onChange({ ...newName, color, fontColor: undefined })
            isSettled.current = true
            onClose()
          }}
        >
          <span className="grid-option-color" style={{ background: tagColors({ color }).panel }} />
          {translate(`memo.database.optioncolor.${color}`)}
          {option.color === color && <Icon icon={Check} size={16} className="grid-option-check" />}
        </button>
      ))}
    </GridPopover>
  )
}
