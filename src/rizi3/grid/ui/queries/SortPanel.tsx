import { GripVertical, Plus, Trash2, X } from 'lucide-react'
import { useState } from 'react'
import { useTranslate } from '../../../shell/i18n.ts'
import { IconButton } from '../../../ui/controls/IconButton.tsx'
import { Icon } from '../../../ui/Icon.tsx'
import { addStyles } from '../../../ui/styleRoot.ts'
import type { Direction, ViewSort } from '../../core/index.ts'
import { GridPopover } from '../popovers/GridPopover.tsx'
import type { ViewPanelRequest } from '../runtimeHooks.ts'
import { FieldPicker } from './FieldPicker.tsx'
import { PlainSelect } from './PlainSelect.tsx'
import queryStyles from './queries.css?inline'
import { useViewSetting } from './useViewSetting.ts'
import { fieldsWith, sortLabelsFor } from './vocabulary.ts'

addStyles(queryStyles)

/** By what a view is sorted, the most significant first. Each change counts at once. */
export function SortPanel(props: ViewPanelRequest<readonly ViewSort[]> & { onClose(): void }) {
  const { anchor, fields, onClose } = props
  const translate = useTranslate()
  const [sorts, change] = useViewSetting(props)
  const [isAdding, setIsAdding] = useState(false)
  const isPicking = isAdding || !sorts.length
  const [dragged, setDragged] = useState<number | null>(null)
  const free = fieldsWith(fields, 'sort').filter(field => !sorts.some(sort => sort.fieldId === field.fieldId))

  return (
    <GridPopover anchor={anchor} label={translate('memo.database.sort')} onClose={onClose}>
      {isPicking ? (
        <FieldPicker
          fields={free}
          onPick={fieldId => {
            setIsAdding(false)
            change([...sorts, { fieldId: fieldId!, direction: 'asc' }])
          }}
        />
      ) : (
        <div className="grid-query">
          {sorts.map((sort, place) => {
            const field = fields.find(each => each.fieldId === sort.fieldId)
            const names = [...(field ? [field] : []), ...free]
            const labels = sortLabelsFor(field?.uidt ?? '')
            const replace = (next: ViewSort) => change(sorts.with(place, next))
            return (
              // biome-ignore lint/a11y/noStaticElementInteractions: dragging is a short way for the mouse
              <div
                key={sort.fieldId}
                className="grid-query-rule"
                draggable
                data-dragging={place === dragged}
                onDragStart={() => setDragged(place)}
                onDragEnd={() => setDragged(null)}
                onDragOver={event => dragged !== null && event.preventDefault()}
                onDrop={() => {
                  if (dragged === null) return
                  change(sorts.toSpliced(dragged, 1).toSpliced(place, 0, sorts[dragged]))
                  setDragged(null)
                }}
              >
                <Icon icon={GripVertical} size={14} className="grid-picker-grip" />
                <PlainSelect
                  label={translate('memo.database.sort')}
                  value={sort.fieldId}
                  options={names.map(({ fieldId, name }) => ({ value: fieldId, label: name }))}
                  onChange={fieldId => replace({ ...sort, fieldId })}
                />
                <PlainSelect
                  label={field?.name ?? ''}
                  value={sort.direction}
                  options={(['asc', 'desc'] as const).map(value => ({ value, label: labels[value] }))}
                  onChange={direction => replace({ ...sort, direction: direction as Direction })}
                />
                <IconButton
                  icon={X}
                  data-size="small"
                  label={translate('common.delete.label')}
                  showTooltip={false}
                  onClick={() => change(sorts.toSpliced(place, 1))}
                />
              </div>
            )
          })}
          <footer>
            {free.length > 0 && (
              <button type="button" className="richkit-menu-item" onClick={() => setIsAdding(true)}>
                <Icon icon={Plus} />
                {translate('memo.database.sorting.add')}
              </button>
            )}
            <button
              type="button"
              className="richkit-menu-item is-destructive"
              onClick={() => {
                change([])
                onClose()
              }}
            >
              <Icon icon={Trash2} />
              {translate('memo.database.sorting.delete')}
            </button>
          </footer>
        </div>
      )}
    </GridPopover>
  )
}
