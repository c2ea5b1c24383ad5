import { useEffect, useId, useRef, useState } from 'react'
import { useTranslate } from '../../../shell/i18n.ts'
import { Avatar } from '../../../ui/controls/Avatar.tsx'
import {
  type CellValue,
  fieldOptions,
  type GridField,
  isReadonlyField,
  specOf,
  valueToText,
} from '../../core/index.ts'
import { AttachmentValue } from '../attachments/AttachmentValue.tsx'
import { sameStoredValue } from '../canvas/commitCell.ts'
import { inputModeOf, parseTyped, typedText } from '../canvas/typedValue.ts'
import { beginPersonHover, endPersonHover, getPerson, toTextList } from '../cells/persons.ts'
import { OptionTag } from '../pickers/OptionTag.tsx'
import { ValuePicker } from '../pickers/ValuePicker.tsx'
import { GridPopover } from '../popovers/GridPopover.tsx'
import { elementAnchor, type PopoverAnchor } from '../popovers/popoverAnchor.ts'
import type { RowDetailRequest } from '../runtimeHooks.ts'
import { showAllLines } from './showAllLines.ts'

interface RowValueEditorProps {
  field: GridField
  value: CellValue
  readonly: boolean
  files?: RowDetailRequest['files']
  onChange(value: CellValue): void
  onCreateOption?(name: string): Promise<string | undefined>
}

/** One value of a row, outside the canvas. */
export function RowValueEditor(props: RowValueEditorProps) {
  const { field, value, readonly, files, onChange, onCreateOption } = props
  const translate = useTranslate()
  const { input } = specOf(field.uidt)
  const trigger = useRef<HTMLButtonElement>(null)
  const [anchor, setAnchor] = useState<PopoverAnchor | null>(null)
  if (input === 'checkbox') {
    return (
      <input
        type="checkbox"
        className="grid-value-checkbox"
        aria-label={field.name}
        disabled={readonly || isReadonlyField(field)}
        checked={value === true || value === 'true'}
        onChange={event => onChange(event.target.checked)}
      />
    )
  }
  if (input === 'attachment' && files) return <FilesOf key={field.fieldId} field={field} files={files} />
  if (readonly || isReadonlyField(field) || input === 'attachment') {
    return (
      <div className="grid-value">
        <ShownValue field={field} value={value} />
      </div>
    )
  }
  if (input === 'select' || input === 'person' || input === 'date') {
    return (
      <>
        <button
          ref={trigger}
          type="button"
          className="grid-value"
          aria-haspopup="dialog"
          aria-expanded={anchor !== null}
          onClick={() => setAnchor(elementAnchor(trigger.current!))}
        >
          <ShownValue field={field} value={value} />
        </button>
        {anchor && (
          <GridPopover
            anchor={anchor}
            label={field.name}
            onClose={() => {
              setAnchor(null)
              trigger.current?.focus()
            }}
          >
            <ValuePicker
              field={field}
              value={value}
              onChange={onChange}
              onDone={() => setAnchor(null)}
              onCreateOption={onCreateOption}
            />
          </GridPopover>
        )}
      </>
    )
  }
  return (
    <TextValue
      key={field.fieldId}
      field={field}
      value={value}
      onChange={onChange}
      empty={translate('memo.database.value.empty')}
    />
  )
}

function FilesOf({ field, files }: { field: GridField; files: NonNullable<RowDetailRequest['files']> }) {
  const [cell] = useState(() => files(field.fieldId))
  return <AttachmentValue field={field} cell={cell} />
}

function TextValue({
  field,
  value,
  empty,
  onChange,
}: Pick<RowValueEditorProps, 'field' | 'value' | 'onChange'> & { empty: string }) {
  const translate = useTranslate()
  const errorId = useId()
  const [typed, setTyped] = useState(() => typedText(value, field))
  // Whoever ends an entry with Enter wants no empty line after it: filters wouldn't find the text.
  const parse = (text: string) => parseTyped(text.replace(/\n+$/, ''), field)
  const parsed = parse(typed)
  const isInvalid = parsed === undefined
  // The name of a row is edited above the list, too.
  const text = isInvalid || sameStoredValue(parsed, value) ? typed : typedText(value, field)
  return (
    <>
      <textarea
        ref={element => showAllLines(element)}
        className="grid-value"
        rows={1}
        aria-label={field.name}
        aria-invalid={isInvalid}
        aria-describedby={isInvalid ? errorId : undefined}
        inputMode={inputModeOf(field)}
        placeholder={empty}
        value={text}
        onChange={event => {
          setTyped(event.target.value)
          const next = parse(event.target.value)
          // What the field can't hold stays in sight and isn't stored.
          if (next !== undefined) onChange(next)
        }}
      />
      {isInvalid && (
        <p id={errorId} className="grid-value-error">
          {translate('memo.database.value.notnumber')}
        </p>
      )}
    </>
  )
}

/** A value as its cell shows it. */
export function ShownValue({ field, value }: { field: GridField; value: CellValue }) {
  const translate = useTranslate()
  const text = valueToText(value, field)
  if (!text) return <span className="grid-value-empty">{translate('memo.database.value.empty')}</span>
  const { input } = specOf(field.uidt)
  if (input === 'select') {
    const options = fieldOptions(field)
    return toTextList(value).map(id => {
      const option = options.find(each => each.optionId === id)
      return option && <OptionTag key={id} {...option} />
    })
  }
  if (input === 'person') {
    return toTextList(value).map(id => <PersonChip key={id} id={id} />)
  }
  return <span>{text}</span>
}

function PersonChip({ id }: { id: string }) {
  const translate = useTranslate()
  const person = getPerson(id)
  const name = person?.name ?? translate('memo.database.person.unknown')
  useEffect(() => endPersonHover, [])
  return (
    <span
      className="grid-person-chip"
      onPointerEnter={({ pointerType, currentTarget }) => {
        if (person && pointerType === 'mouse') beginPersonHover(person, currentTarget.getBoundingClientRect())
      }}
      onPointerLeave={endPersonHover}
      onPointerDown={endPersonHover}
    >
      <Avatar name={name} src={person?.avatarUrl} color={person?.color} size={20} decorative />
      {name}
    </span>
  )
}
