import { Plus, Trash2, X } from 'lucide-react'
import { useState } from 'react'
import { useTranslate } from '../../../shell/i18n.ts'
import { IconButton } from '../../../ui/controls/IconButton.tsx'
import { Icon } from '../../../ui/Icon.tsx'
import { addStyles } from '../../../ui/styleRoot.ts'
import { type Filter, isFilterGroup } from '../../core/index.ts'
import { GridPopover } from '../popovers/GridPopover.tsx'
import type { ViewPanelRequest } from '../runtimeHooks.ts'
import { FieldPicker } from './FieldPicker.tsx'
import { FilterRule } from './FilterRule.tsx'
import { PlainSelect } from './PlainSelect.tsx'
import queryStyles from './queries.css?inline'
import { useViewSetting } from './useViewSetting.ts'
import { asGroup, fieldsWith, newFilterCondition, withConditions } from './vocabulary.ts'

addStyles(queryStyles)

/** All conditions of a view. Each change counts at once. */
export function FilterPanel(props: ViewPanelRequest<Filter | null> & { onClose(): void }) {
  const { anchor, fields, onClose } = props
  const translate = useTranslate()
  const [value, setValue] = useViewSetting(props)
  const filter = asGroup(value)
  const { conjunction, conditions } = filter
  const [isAdding, setIsAdding] = useState(false)
  const [added, setAdded] = useState<number>()
  const isPicking = isAdding || !conditions.length
  const words = [
    { value: 'and', label: translate('memo.database.filtering.and') },
    { value: 'or', label: translate('common.or.label') },
  ]

  const change = (next: typeof filter) => setValue(withConditions(next, next.conditions))
  const replace = (place: number, ...others: Filter[]) =>
    change({ ...filter, conditions: conditions.toSpliced(place, 1, ...others) })

  return (
    <GridPopover anchor={anchor} label={translate('memo.database.filter')} onClose={onClose}>
      {isPicking ? (
        <FieldPicker
          fields={fieldsWith(fields, 'filter')}
          onPick={fieldId => {
            const field = fields.find(each => each.fieldId === fieldId)!
            setIsAdding(false)
            setAdded(conditions.length)
            change({ ...filter, conditions: [...conditions, newFilterCondition(field)] })
          }}
        />
      ) : (
        <div className="grid-query">
          {conditions.map((condition, place) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: conditions have no identity but their place
            <div key={place} className="grid-query-rule">
              <span className="grid-query-word">
                {place === 1 ? (
                  <PlainSelect
                    label={translate('memo.database.filter')}
                    value={conjunction}
                    options={words}
                    onChange={word => change({ ...filter, conjunction: word as 'and' | 'or' })}
                  />
                ) : place ? (
                  words.find(word => word.value === conjunction)!.label
                ) : (
                  translate('memo.database.filtering.where')
                )}
              </span>
              {isFilterGroup(condition) ? (
                <span className="grid-query-nested">
                  {translate('memo.database.filtering.advanced')} ({condition.conditions.length})
                </span>
              ) : (
                <FilterRule
                  fields={fields}
                  condition={condition}
                  isNew={place === added}
                  onChange={next => replace(place, next)}
                />
              )}
              <IconButton
                icon={X}
                data-size="small"
                label={translate('common.delete.label')}
                showTooltip={false}
                onClick={() => replace(place)}
              />
            </div>
          ))}
          <footer>
            <button type="button" className="richkit-menu-item" onClick={() => setIsAdding(true)}>
              <Icon icon={Plus} />
              {translate('memo.database.filtering.add.condition')}
            </button>
            <button
              type="button"
              className="richkit-menu-item is-destructive"
              onClick={() => {
                setValue(null)
                onClose()
              }}
            >
              <Icon icon={Trash2} />
              {translate('memo.database.filtering.delete')}
            </button>
          </footer>
        </div>
      )}
    </GridPopover>
  )
}
