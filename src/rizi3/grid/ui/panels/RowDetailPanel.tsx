import { ChevronDown, ChevronUp, Trash2, X } from 'lucide-react'
import { useEffect, useRef, useState, useSyncExternalStore } from 'react'
import { useTranslate } from '../../../shell/i18n.ts'
import { IconButton } from '../../../ui/controls/IconButton.tsx'
import { Separator } from '../../../ui/controls/Separator.tsx'
import { addStyles } from '../../../ui/styleRoot.ts'
import { type Cells, type CellValue, isReadonlyField, specOf, valueToText } from '../../core/index.ts'
import { sameStoredValue } from '../canvas/commitCell.ts'
import { Drawer } from '../popovers/Drawer.tsx'
import type { RowDetailRequest } from '../runtimeHooks.ts'
import { saveBeforeLeaving } from '../saveBeforeLeaving.ts'
import { FieldIcon } from './FieldIcon.tsx'
import panelStyles from './panels.css?inline'
import { RowHistoryList } from './RowHistoryList.tsx'
import { RowValueEditor } from './RowValueEditor.tsx'
import { showAllLines } from './showAllLines.ts'

addStyles(panelStyles)

const neverChanges = () => () => {}

/**
 * A whole row with its history. What was changed is saved however the panel closes; fields that nobody has changed here show
 * what others write.
 */
export function RowDetailPanel(props: RowDetailRequest & { onClose(): void }) {
  const { rowId, canEdit, canPrev, canNext, onClose } = props
  const { onSubmit, onDelete, onNavigate, loadHistory, registerEdit } = props
  const translate = useTranslate()
  const values = useSyncExternalStore(
    props.subscribe ?? neverChanges,
    props.getValues ?? (() => props.values),
  )
  const fields = props.getFields?.() ?? props.fields
  const [draft, setDraft] = useState<Cells>({})
  const [tab, setTab] = useState<'details' | 'history'>('details')
  const list = useRef<HTMLDListElement>(null)
  /** What the changed fields held when their change began, and what was saved from here since. */
  const seen = useRef<Record<string, CellValue>>({})
  /** Nothing can be saved any more. */
  const isSettled = useRef(false)
  // A colleague may delete the row: what was written stays in sight, to be copied.
  const readonly = useSyncExternalStore(props.subscribe ?? neverChanges, () => canEdit?.() === false)

  const findInvalid = () => list.current?.querySelector<HTMLElement>('[aria-invalid="true"]')
  /** Saves what was changed; false when a text is left that its column can't hold. */
  const commit = useRef<() => boolean>(() => true)
  commit.current = () => {
    const changed = Object.entries(draft).filter(
      ([fieldId, value]) => !sameStoredValue(value, seen.current[fieldId]),
    )
    if (!isSettled.current && changed.length) {
      const changes = Object.fromEntries(changed)
      const before = seen.current
      seen.current = { ...before, ...changes }
      // A new row is made once.
      isSettled.current = rowId === undefined
      void onSubmit(changes, before)
    }
    return !findInvalid()
  }
  useEffect(() => saveBeforeLeaving(() => commit.current()), [])
  useEffect(() => registerEdit?.(() => commit.current()), [registerEdit])

  const shownValue = (fieldId: string): CellValue => (fieldId in draft ? draft[fieldId] : values[fieldId])
  function set(fieldId: string, value: CellValue) {
    if (!(fieldId in seen.current)) seen.current[fieldId] = values[fieldId] ?? null
    setDraft(before => ({ ...before, [fieldId]: value }))
  }
  const title = fields.find(field => field.isPrimary) ?? fields[0]
  const titleText = title ? valueToText(shownValue(title.fieldId), title) : ''
  const isTitleTyped = title && specOf(title.uidt).input === 'text' && !isReadonlyField(title) && !readonly
  const untitled = translate('memo.database.row.untitled')

  /** Text that its column can't hold would be lost, so the person corrects it first. */
  function leave(run: () => void) {
    const invalid = findInvalid()
    if (invalid) invalid.focus()
    else run()
  }
  const close = () => leave(onClose)

  function navigate(direction: 'prev' | 'next') {
    leave(() => {
      commit.current()
      onNavigate?.(direction)
    })
  }

  return (
    <Drawer label={titleText || untitled} onClose={close}>
      <div className="grid-detail-bar">
        <IconButton icon={X} label={translate('common.close.label')} onClick={close} />
        {rowId && onDelete && !readonly && (
          <>
            <Separator />
            <IconButton
              icon={Trash2}
              label={translate('memo.database.delete.row')}
              onClick={() => {
                isSettled.current = true
                onDelete()
                onClose()
              }}
            />
          </>
        )}
        {rowId && onNavigate && (
          <>
            <Separator />
            <IconButton
              icon={ChevronUp}
              label={translate('memo.database.row.prev')}
              disabled={!canPrev}
              onClick={() => navigate('prev')}
            />
            <IconButton
              icon={ChevronDown}
              label={translate('memo.database.row.next')}
              disabled={!canNext}
              onClick={() => navigate('next')}
            />
          </>
        )}
      </div>
      {isTitleTyped ? (
        // A name may have several lines, which an <input> would join.
        <textarea
          ref={element => showAllLines(element)}
          className="grid-detail-title"
          rows={1}
          aria-label={title.name}
          placeholder={untitled}
          value={titleText}
          onChange={event => set(title.fieldId, event.target.value || null)}
          onKeyDown={event => event.key === 'Enter' && event.preventDefault()}
        />
      ) : (
        <h2 className="grid-detail-title" data-empty={!titleText}>
          {titleText || untitled}
        </h2>
      )}
      {rowId && loadHistory && (
        <div role="tablist" className="grid-detail-tabs">
          {(['details', 'history'] as const).map(each => (
            <button
              key={each}
              type="button"
              role="tab"
              aria-selected={tab === each}
              onClick={() => leave(() => setTab(each))}
            >
              {translate(each === 'details' ? 'common.details.label' : 'common.history.label')}
            </button>
          ))}
        </div>
      )}
      {tab === 'history' && loadHistory ? (
        <RowHistoryList fields={fields} loadHistory={loadHistory} />
      ) : (
        <dl ref={list} className="grid-detail-fields">
          {fields.map(field => (
            <div key={field.fieldId}>
              <dt title={field.name}>
                <FieldIcon uidt={field.uidt} />
                <span>{field.name}</span>
              </dt>
              <dd>
                <RowValueEditor
                  files={props.files}
                  field={field}
                  value={shownValue(field.fieldId)}
                  readonly={readonly}
                  onChange={value => set(field.fieldId, value)}
                  onCreateOption={
                    props.onCreateOption && (name => props.onCreateOption!(field.fieldId, name))
                  }
                />
              </dd>
            </div>
          ))}
        </dl>
      )}
    </Drawer>
  )
}
