import { useEffect, useRef, useState, useSyncExternalStore } from 'react'
import {
  type CellValue,
  fieldOptions,
  type GridSession,
  isMomentType,
  isMultiValue,
  specOf,
  toEpochMs,
} from '../../core/index.ts'
import { toTextList } from '../cells/persons.ts'
import { DateInput, epochToPickerDate, pickerDateToEpoch } from '../pickers/DateInput.tsx'
import { PersonInput } from '../pickers/PersonInput.tsx'
import { SelectInput } from '../pickers/SelectInput.tsx'
import { GridPopover } from '../popovers/GridPopover.tsx'
import type { PopoverAnchor } from '../popovers/popoverAnchor.ts'
import type { TableView } from '../surface/tableView.ts'
import { cellAt } from './commitCell.ts'
import type { CellPlace } from './gridCanvas.ts'
import { createOption, writeOptions } from './writeOptions.ts'

interface ValueEditorProps {
  session: GridSession
  view: TableView
  place: CellPlace
  anchor: PopoverAnchor
  onCommit(value: CellValue): void
  onClose(): void
}

/** Edits a cell whose value is chosen: options, people or a day. The choice counts however it closes; untouched, nothing does. */
export function ValueEditor({ session, view, place, anchor, onCommit, onClose }: ValueEditorProps) {
  const { store } = view
  useSyncExternalStore(store.subscribe, store.snapshot)
  const cell = cellAt(store, place)
  const stored = cell?.record?.[cell.field.fieldId]
  const [draft, setDraft] = useState<{ value: CellValue }>()
  const unsaved = useRef(draft)
  unsaved.current = draft
  const commit = useRef(onCommit)
  commit.current = onCommit
  useEffect(
    () => () => {
      if (unsaved.current) commit.current(unsaved.current.value)
    },
    [],
  )
  const isGone = !cell
  useEffect(() => {
    if (isGone) onClose()
  }, [isGone, onClose])
  if (!cell) return null

  const { field } = cell
  const value = draft ? draft.value : stored
  const choose = (next: CellValue) => {
    unsaved.current = { value: next }
    setDraft({ value: next })
  }
  const multiple = isMultiValue(field)
  const { input } = specOf(field.uidt)
  return (
    <GridPopover anchor={anchor} label={field.name} onClose={onClose}>
      {input === 'select' && (
        <SelectInput
          options={fieldOptions(field)}
          value={toTextList(value)}
          multiple={multiple}
          onChange={ids => choose(ids.length ? ids : null)}
          onDone={onClose}
          onOptionsChange={options =>
            void writeOptions({ session, view }, field.fieldId, () => options).catch(() => {})
          }
          onCreateOption={name => createOption({ session, view }, field.fieldId, name)}
        />
      )}
      {input === 'person' && (
        <PersonInput
          value={toTextList(value)}
          multiple={multiple}
          onChange={ids => choose(ids.length ? ids : null)}
          onDone={onClose}
        />
      )}
      {input === 'date' && (
        <DateInput
          value={dayOfCell(value, field.uidt)}
          onChange={day => choose(withTimeOf(stored, day, field.uidt))}
          onDone={onClose}
        />
      )}
    </GridPopover>
  )
}

/** The day that the cell shows, as its midnight in UTC. */
function dayOfCell(value: CellValue, uidt: string): number | null {
  const epoch = toEpochMs(value)
  return epoch !== null && isMomentType(uidt) ? pickerDateToEpoch(new Date(epoch)) : epoch
}

/** A cell that names a moment gets the reader's day and keeps its time. */
function withTimeOf(stored: CellValue, day: number | null, uidt: string): number | null {
  const date = epochToPickerDate(day)
  if (!date || !isMomentType(uidt)) return day
  const before = toEpochMs(stored)
  const time = before === null ? new Date() : new Date(before)
  return date.setHours(time.getHours(), time.getMinutes(), 0, 0)
}
