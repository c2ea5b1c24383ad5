import { type RefObject, useEffect, useRef, useState } from 'react'
import { useTranslate } from '../../../shell/i18n.ts'
import {
  type CellValue,
  type FilterCondition,
  fieldOptions,
  type GridField,
  isDateType,
  OPERATOR_NEEDS_VALUE,
  specOf,
  toEpochMs,
} from '../../core/index.ts'
import { inputModeOf } from '../canvas/typedValue.ts'
import { toTextList } from '../cells/persons.ts'
import { ShownValue } from '../panels/RowValueEditor.tsx'
import { DateInput } from '../pickers/DateInput.tsx'
import { PersonInput } from '../pickers/PersonInput.tsx'
import { SelectInput } from '../pickers/SelectInput.tsx'
import { GridPopover } from '../popovers/GridPopover.tsx'
import { elementAnchor, type PopoverAnchor } from '../popovers/popoverAnchor.ts'
import { PlainSelect } from './PlainSelect.tsx'
import {
  fieldsWith,
  filterOperatorsFor,
  filterValueText,
  newFilterCondition,
  operatorLabel,
} from './vocabulary.ts'

interface FilterRuleProps {
  fields: readonly GridField[]
  condition: FilterCondition
  /** Whoever has just chosen its column chooses what to look for. */
  isNew?: boolean
  onChange(condition: FilterCondition): void
}

/** One condition: its column, how it compares, and with what. */
export function FilterRule({ fields, condition, isNew, onChange }: FilterRuleProps) {
  const translate = useTranslate()
  const trigger = useRef<HTMLButtonElement>(null)
  // biome-ignore lint/correctness/useExhaustiveDependencies: only at the beginning
  useEffect(() => {
    if (isNew) trigger.current?.click()
  }, [])
  const field = fields.find(each => each.fieldId === condition.fieldId)
  const names = fieldsWith(fields, 'filter').map(({ fieldId, name }) => ({ value: fieldId, label: name }))
  const operators = filterOperatorsFor(field?.uidt).map(operator => ({
    value: operator,
    label: operatorLabel(operator, field?.uidt),
  }))
  return (
    <>
      <PlainSelect
        label={translate('memo.database.filter')}
        value={condition.fieldId}
        options={names}
        onChange={fieldId => onChange(newFilterCondition(fields.find(each => each.fieldId === fieldId)!))}
      />
      <PlainSelect
        label={translate('memo.database.filtering.value')}
        value={condition.operator}
        options={operators}
        onChange={operator => {
          const { fieldId, value = '' } = condition
          onChange({ fieldId, operator, ...(OPERATOR_NEEDS_VALUE(operator) && { value }) })
        }}
      />
      {field && OPERATOR_NEEDS_VALUE(condition.operator) && (
        <FilterValue
          key={`${field.fieldId}:${field.uidt}`}
          trigger={trigger}
          field={field}
          value={condition.value}
          onChange={value => onChange({ ...condition, value })}
        />
      )}
    </>
  )
}

interface FilterValueProps {
  trigger: RefObject<HTMLButtonElement | null>
  field: GridField
  value: unknown
  onChange(value: unknown): void
}

function FilterValue({ trigger, field, value, onChange }: FilterValueProps) {
  const translate = useTranslate()
  const [anchor, setAnchor] = useState<PopoverAnchor | null>(null)
  const { input } = specOf(field.uidt)
  const isPerson = input === 'person'
  const options = fieldOptions(field)
  const isDate = isDateType(field.uidt)
  if (!isPerson && !options.length && !isDate) {
    return (
      <input
        // biome-ignore lint/a11y/noAutofocus: whoever has chosen the column types what to look for
        autoFocus={!value}
        className="richkit-input grid-filter-value"
        aria-label={translate('memo.database.filtering.value')}
        placeholder={translate('memo.database.filtering.value')}
        inputMode={inputModeOf(field)}
        value={String(value ?? '')}
        onChange={event => onChange(event.target.value)}
      />
    )
  }
  const close = () => setAnchor(null)
  const text = filterValueText(value, field)
  const empty = isPerson
    ? 'memo.database.filtering.persons'
    : options.length
      ? 'memo.database.filtering.options'
      : 'memo.database.filtering.value'
  return (
    <>
      <button
        ref={trigger}
        type="button"
        className="richkit-input grid-filter-value"
        data-empty={!text}
        aria-haspopup="dialog"
        onClick={() => setAnchor(elementAnchor(trigger.current!))}
      >
        {text ? <ShownValue field={field} value={value as CellValue} /> : translate(empty)}
      </button>
      {anchor && (
        <GridPopover anchor={anchor} label={field.name} onClose={close}>
          {isPerson && (
            <PersonInput
              value={toTextList(value)}
              multiple
              onChange={ids => onChange(ids.length ? ids : undefined)}
              onDone={close}
            />
          )}
          {!isPerson && options.length > 0 && (
            <SelectInput
              options={options}
              value={toTextList(value)}
              multiple
              onChange={onChange}
              onDone={close}
            />
          )}
          {isDate && (
            <DateInput value={toEpochMs(value)} onChange={day => onChange(day ?? undefined)} onDone={close} />
          )}
        </GridPopover>
      )}
    </>
  )
}
