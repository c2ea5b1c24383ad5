import { useCallback, useEffect, useRef, useState, useSyncExternalStore } from 'react'
import type { CellValue } from '../../core/index.ts'
import { ValuePicker } from '../pickers/ValuePicker.tsx'
import { GridPopover } from '../popovers/GridPopover.tsx'
import type { PopoverAnchor } from '../popovers/popoverAnchor.ts'
import { saveBeforeLeaving } from '../saveBeforeLeaving.ts'
import type { TableView } from '../surface/tableView.ts'
import { cellAt, sameStoredValue } from './commitCell.ts'
import type { LeaveKey } from './createTextEditor.ts'
import type { CellPlace } from './gridCanvas.ts'
import { createOption, writeOptions } from './writeOptions.ts'

interface ValueEditorProps {
  view: TableView
  place: CellPlace
  anchor: PopoverAnchor
  /** What is searched from the start. */
  typed?: string
  /** `seen` is what the choice was made upon. */
  onCommit(value: CellValue, seen: CellValue): void
  /** Gets the key with which somebody has chosen, and Escape also for a press beside the panel. */
  onClose(key?: LeaveKey): void
}

/** Edits a cell whose value is chosen. The choice counts however it closes; untouched, nothing does. */
export function ValueEditor({ view, place, anchor, typed, onCommit, onClose }: ValueEditorProps) {
  const { store } = view
  useSyncExternalStore(store.subscribe, store.snapshot)
  const cell = cellAt(store, place)
  const [draft, setDraft] = useState<{ value: CellValue }>()
  const unsaved = useRef(draft)
  /** What the cell held before the first choice that isn't stored yet. */
  const seen = useRef<CellValue>(null)
  if (cell && !draft) seen.current = cell.record?.[cell.field.fieldId] ?? null
  const commit = useRef(onCommit)
  commit.current = onCommit
  const save = useCallback(() => {
    if (!unsaved.current) return true
    const { value } = unsaved.current
    unsaved.current = undefined
    // Whoever takes back all that they chose has changed nothing.
    if (!sameStoredValue(value, seen.current)) commit.current(value, seen.current)
    seen.current = value
    return true
  }, [])
  useEffect(() => saveBeforeLeaving(save), [save])
  const isGone = !cell
  useEffect(() => {
    if (isGone) onClose()
  }, [isGone, onClose])
  if (!cell) return null

  const { field, record } = cell
  const { fieldId } = field
  return (
    <GridPopover anchor={anchor} label={field.name} onClose={() => onClose('Escape')}>
      <ValuePicker
        field={field}
        value={draft ? draft.value : record?.[fieldId]}
        typed={typed}
        onChange={value => {
          unsaved.current = { value }
          setDraft({ value })
        }}
        onDone={key => {
          // The key may lead from the empty row to the next one.
          save()
          onClose(key)
        }}
        onType={onClose}
        onOptionsChange={options => void writeOptions(view, fieldId, () => options).catch(() => {})}
        onCreateOption={name => createOption(view, fieldId, name)}
      />
    </GridPopover>
  )
}
