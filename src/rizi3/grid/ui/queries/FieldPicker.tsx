import { Ban, Check } from 'lucide-react'
import { useState } from 'react'
import { useTranslate } from '../../../shell/i18n.ts'
import { TextField } from '../../../ui/controls/TextField.tsx'
import { Icon } from '../../../ui/Icon.tsx'
import type { GridField } from '../../core/index.ts'
import { FieldIcon } from '../panels/FieldIcon.tsx'

interface FieldPickerProps {
  fields: readonly GridField[]
  title?: string
  /** The entry for no field; absent when one has to be chosen. */
  noneLabel?: string
  selectedFieldId?: string | null
  onPick(fieldId: string | null): void
}

/** A list of columns that can be searched. */
export function FieldPicker({ fields, title, noneLabel, selectedFieldId, onPick }: FieldPickerProps) {
  const translate = useTranslate()
  const [search, setSearch] = useState('')
  const wanted = search.trim().toLowerCase()
  const shown = fields.filter(field => field.name.toLowerCase().includes(wanted))
  return (
    <div className="grid-field-picker">
      {title && <p>{title}</p>}
      <TextField
        label={translate('common.search.label')}
        hideLabel
        placeholder={translate('common.search.label')}
        value={search}
        autoFocus
        onChange={event => setSearch(event.target.value)}
        onKeyDown={event => {
          if (event.key === 'Enter' && shown[0]) onPick(shown[0].fieldId)
        }}
      />
      {noneLabel && (
        <button type="button" className="richkit-menu-item" onClick={() => onPick(null)}>
          <Icon icon={Ban} />
          {noneLabel}
          {selectedFieldId === null && <Icon icon={Check} size={16} className="grid-option-check" />}
        </button>
      )}
      {shown.map(({ fieldId, name, uidt }) => (
        <button key={fieldId} type="button" className="richkit-menu-item" onClick={() => onPick(fieldId)}>
          <FieldIcon uidt={uidt} />
          {name}
          {selectedFieldId === fieldId && <Icon icon={Check} size={16} className="grid-option-check" />}
        </button>
      ))}
      {!shown.length && <p>{translate('common.empty.label')}</p>}
    </div>
  )
}
