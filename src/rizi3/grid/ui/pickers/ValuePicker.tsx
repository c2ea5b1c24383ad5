import {
  type CellValue,
  fieldOptions,
  type GridField,
  type GridOption,
  isMomentType,
  isMultiValue,
  specOf,
  toEpochMs,
} from '../../core/index.ts'
import { toTextList } from '../cells/persons.ts'
import { DateInput, epochToPickerDate, pickerDateToEpoch } from './DateInput.tsx'
import { PersonInput } from './PersonInput.tsx'
import type { ChoiceKey } from './PickerSearch.tsx'
import { SelectInput } from './SelectInput.tsx'

interface ValuePickerProps {
  field: GridField
  value: CellValue
  /** What is searched from the start. */
  typed?: string
  /** Hands over what to store. */
  onChange(value: CellValue): void
  onDone(key?: ChoiceKey): void
  /** Given when a date can be typed elsewhere: moves the focus there. */
  onType?(): void
  onOptionsChange?(options: GridOption[]): void
  onCreateOption?(name: string): Promise<string | undefined>
}

/** Chooses the value of a cell: options, people or a day. */
export function ValuePicker(props: ValuePickerProps) {
  const { field, value, typed, onChange, onDone, onType, onOptionsChange, onCreateOption } = props
  const multiple = isMultiValue(field)
  switch (specOf(field.uidt).input) {
    case 'select':
      return (
        <SelectInput
          options={fieldOptions(field)}
          value={toTextList(value)}
          multiple={multiple}
          typed={typed}
          onChange={ids => onChange(ids.length ? (multiple ? ids : ids[0]) : null)}
          onDone={onDone}
          onOptionsChange={onOptionsChange}
          onCreateOption={onCreateOption}
        />
      )
    case 'person':
      return (
        <PersonInput
          value={toTextList(value)}
          multiple={multiple}
          typed={typed}
          onChange={ids => onChange(ids.length ? ids : null)}
          onDone={onDone}
        />
      )
    case 'date':
      return (
        <DateInput
          value={dayOfCell(value, field.uidt)}
          onChange={day => onChange(withTimeOf(value, day, field.uidt))}
          onDone={onDone}
          onType={onType}
        />
      )
    default:
      return null
  }
}

/** The day that the cell shows, as its midnight in UTC. */
function dayOfCell(value: CellValue, uidt: string): number | null {
  const epoch = toEpochMs(value)
  return epoch !== null && isMomentType(uidt) ? pickerDateToEpoch(new Date(epoch)) : epoch
}

/** A cell that names a moment gets the reader's day and keeps its time. */
function withTimeOf(value: CellValue, day: number | null, uidt: string): number | null {
  const date = epochToPickerDate(day)
  if (!date || !isMomentType(uidt)) return day
  const before = toEpochMs(value)
  const time = before === null ? new Date() : new Date(before)
  return date.setHours(time.getHours(), time.getMinutes(), 0, 0)
}
