import { GripVertical, Trash2 } from 'lucide-react'
import { useState } from 'react'
import { useTranslate } from '../../../shell/i18n.ts'
import { Icon } from '../../../ui/Icon.tsx'
import { addStyles } from '../../../ui/styleRoot.ts'
import { type Direction, fieldOptions, type ViewGroup } from '../../core/index.ts'
import { OptionTag } from '../pickers/OptionTag.tsx'
import { GridPopover } from '../popovers/GridPopover.tsx'
import type { ViewPanelRequest } from '../runtimeHooks.ts'
import { FieldPicker } from './FieldPicker.tsx'
import { PlainSelect } from './PlainSelect.tsx'
import queryStyles from './queries.css?inline'
import { useViewSetting } from './useViewSetting.ts'
import { fieldsWith, sortLabelsFor } from './vocabulary.ts'

addStyles(queryStyles)

/** By which column a view is grouped, and in which order its groups stand. Each change counts at once. */
export function GroupPanel(props: ViewPanelRequest<readonly ViewGroup[]> & { onClose(): void }) {
  const { anchor, fields, onClose } = props
  const translate = useTranslate()
  const [[group], setGroups] = useViewSetting(props)
  const [dragged, setDragged] = useState<string | null>(null)
  const usable = fieldsWith(fields, 'group')
  const field = usable.find(each => each.fieldId === group?.fieldId)

  const change = (next: ViewGroup | undefined) => setGroups(next ? [next] : [])

  const options = field ? fieldOptions(field) : []
  const { manualOrder } = group ?? {}
  const placeOf = (id: string) => {
    const place = manualOrder?.indexOf(id) ?? -1
    return place < 0 ? options.length : place
  }
  const shown = [...options].sort((a, b) => placeOf(a.optionId) - placeOf(b.optionId))
  const ids = shown.map(option => option.optionId)
  const labels = sortLabelsFor(field?.uidt ?? '')

  return (
    <GridPopover anchor={anchor} label={translate('memo.database.group.title')} onClose={onClose}>
      {!group || !field ? (
        <FieldPicker
          fields={usable}
          title={translate('memo.database.group.by')}
          noneLabel={translate('memo.database.none')}
          selectedFieldId={null}
          onPick={fieldId => (fieldId ? change({ fieldId, direction: 'asc' }) : onClose())}
        />
      ) : (
        <div className="grid-query">
          <div className="grid-query-rule">
            <span className="grid-query-word">{translate('memo.database.group.by')}</span>
            <PlainSelect
              label={translate('memo.database.group.by')}
              value={group.fieldId}
              options={usable.map(({ fieldId, name }) => ({ value: fieldId, label: name }))}
              onChange={fieldId => change({ fieldId, direction: group.direction })}
            />
          </div>
          <div className="grid-query-rule">
            <span className="grid-query-word">{translate('memo.database.sort')}</span>
            <PlainSelect
              label={translate('memo.database.sort')}
              value={manualOrder ? 'manual' : group.direction}
              options={[
                ...(options.length
                  ? [{ value: 'manual', label: translate('memo.database.group.manual') }]
                  : []),
                { value: 'asc', label: labels.asc },
                { value: 'desc', label: labels.desc },
              ]}
              onChange={order => {
                const { fieldId, direction } = group
                if (order === 'manual') change({ fieldId, direction, manualOrder: ids })
                else change({ fieldId, direction: order as Direction })
              }}
            />
          </div>
          {options.length > 0 && (
            <div className="grid-query-groups">
              <p>
                {translate(
                  manualOrder ? 'memo.database.group.items' : 'memo.database.group.manualunavailable',
                )}
              </p>
              {shown.map((option, place) => (
                // biome-ignore lint/a11y/noStaticElementInteractions: dragging is a short way for the mouse
                <div
                  key={option.optionId}
                  className="grid-picker-row"
                  draggable={manualOrder !== undefined}
                  data-dragging={option.optionId === dragged}
                  onDragStart={() => setDragged(option.optionId)}
                  onDragEnd={() => setDragged(null)}
                  onDragOver={event => dragged && event.preventDefault()}
                  onDrop={() => {
                    if (!dragged) return
                    const others = ids.filter(id => id !== dragged)
                    change({ ...group, manualOrder: others.toSpliced(place, 0, dragged) })
                    setDragged(null)
                  }}
                >
                  {manualOrder && <Icon icon={GripVertical} size={14} className="grid-picker-grip" />}
                  <OptionTag {...option} />
                </div>
              ))}
            </div>
          )}
          <footer>
            <button
              type="button"
              className="richkit-menu-item is-destructive"
              onClick={() => {
                change(undefined)
                onClose()
              }}
            >
              <Icon icon={Trash2} />
              {translate('memo.database.group.remove')}
            </button>
          </footer>
        </div>
      )}
    </GridPopover>
  )
}
