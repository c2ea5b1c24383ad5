import { ArrowDown, ArrowUp, ArrowUpDown, ChevronDown, Plus, Trash2 } from 'lucide-react'
import { useState } from 'react'
import { useTranslate } from '../../../shell/i18n.ts'
import { IconButton } from '../../../ui/controls/IconButton.tsx'
import { Icon } from '../../../ui/Icon.tsx'
import { type Filter, getRuntime, isActiveCondition, isFilterGroup } from '../../core/index.ts'
import { FieldIcon } from '../panels/FieldIcon.tsx'
import { GridPopover } from '../popovers/GridPopover.tsx'
import { elementAnchor, type PopoverAnchor } from '../popovers/popoverAnchor.ts'
import { FieldPicker } from '../queries/FieldPicker.tsx'
import { FilterRule } from '../queries/FilterRule.tsx'
import {
  asGroup,
  conditionSummary,
  fieldsWith,
  newFilterCondition,
  withConditions,
} from '../queries/vocabulary.ts'
import { openQueryPanel } from './openQueryPanel.ts'
import type { TableView } from './tableView.ts'

interface ConditionChipsProps {
  view: TableView
  tableId: string
  readonly: boolean
}

/** The conditions and sorts in force, each as a chip that opens its editor. */
export function ConditionChips({ view, tableId, readonly }: ConditionChipsProps) {
  const translate = useTranslate()
  /** The condition that is edited: behind the last one, a new one. */
  const [open, setOpen] = useState<{ place: number; anchor: PopoverAnchor; isNew?: boolean } | null>(null)
  const { fields: shownFields, allFields: fields = shownFields } = view.store.snapshot()
  const { filter = null, sorts = [] } = view.store.getViewConfig() ?? {}
  const group = asGroup(filter)
  const { conditions } = group
  if (!conditions.length && !sorts.length) return null

  const change = (next: readonly Filter[]) =>
    void view.change({ query: { filter: withConditions(group, next) } }).catch(() => {})
  const close = () => setOpen(null)
  function openAt(place: number, button: HTMLElement) {
    // The native app has its own panel for them.
    if (!getRuntime().panels?.chipStyleFilter) return openQueryPanel(view, tableId, 'filter', button)
    setOpen({ place, anchor: elementAnchor(button) })
    void view.refresh()
  }
  const edited = open && conditions[open.place]
  const [sort] = sorts
  const sortedBy = fields.find(field => field.fieldId === sort?.fieldId)

  return (
    <div className="grid-chips">
      {conditions.map((condition, place) => {
        if (isFilterGroup(condition)) {
          return (
            // biome-ignore lint/suspicious/noArrayIndexKey: conditions have no identity but their place
            <span key={place} className="grid-chip" data-active="true">
              <span>
                {translate('memo.database.filtering.advanced')} ({condition.conditions.length})
              </span>
            </span>
          )
        }
        const field = fields.find(each => each.fieldId === condition.fieldId)
        return (
          <button
            // biome-ignore lint/suspicious/noArrayIndexKey: conditions have no identity but their place
            key={place}
            type="button"
            className="grid-chip"
            disabled={readonly}
            data-active={isActiveCondition(condition)}
            aria-expanded={open?.place === place}
            onClick={event => openAt(place, event.currentTarget)}
          >
            {field && <FieldIcon uidt={field.uidt} />}
            <span>
              {/* While its value is typed, it stays as wide as it is: the editor closes when its place moves. */}
              {open?.place === place
                ? (field?.name ?? condition.fieldId)
                : conditionSummary(fields, condition)}
            </span>
            {!readonly && <Icon icon={ChevronDown} size={14} />}
          </button>
        )
      })}
      {!readonly && (
        <button
          type="button"
          className="grid-chip grid-chip-add"
          onClick={event => openAt(conditions.length, event.currentTarget)}
        >
          <Icon icon={Plus} size={14} />
          <span>{translate('memo.database.filter')}</span>
        </button>
      )}
      {sort && (
        <button
          type="button"
          className="grid-chip"
          data-active="true"
          disabled={readonly}
          onClick={event => openQueryPanel(view, tableId, 'sorts', event.currentTarget)}
        >
          <Icon
            icon={sorts.length > 1 ? ArrowUpDown : sort.direction === 'asc' ? ArrowUp : ArrowDown}
            size={14}
          />
          <span>
            {sorts.length > 1
              ? translate('memo.database.sorting.count', { count: sorts.length })
              : (sortedBy?.name ?? sort.fieldId)}
          </span>
          {!readonly && <Icon icon={ChevronDown} size={14} />}
        </button>
      )}
      {open && (
        // One panel for both: another one would get the focus late, and what is typed at once would be lost.
        <GridPopover
          anchor={open.anchor}
          label={translate('memo.database.filter')}
          className={edited ? 'grid-chip-editor' : undefined}
          onClose={close}
        >
          {edited && !isFilterGroup(edited) ? (
            <>
              <FilterRule
                fields={fields}
                condition={edited}
                isNew={open.isNew}
                onChange={next => change(conditions.with(open.place, next))}
              />
              <IconButton
                icon={Trash2}
                data-size="small"
                label={translate('memo.database.filtering.delete')}
                onClick={() => {
                  change(conditions.toSpliced(open.place, 1))
                  close()
                }}
              />
            </>
          ) : (
            <FieldPicker
              fields={fieldsWith(fields, 'filter')}
              onPick={fieldId => {
                const field = fields.find(each => each.fieldId === fieldId)!
                change([...conditions, newFilterCondition(field)])
                // Its chip moves the button: the editor's place is there from now on.
                setOpen({ ...open, anchor: { ...open.anchor }, isNew: true })
              }}
            />
          )}
        </GridPopover>
      )}
    </div>
  )
}
