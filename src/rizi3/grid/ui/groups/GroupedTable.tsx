import { ChevronDown, ChevronRight } from 'lucide-react'
import { useMemo, useSyncExternalStore } from 'react'
import { useTranslate } from '../../../shell/i18n.ts'
import { Icon } from '../../../ui/Icon.tsx'
import { addStyles } from '../../../ui/styleRoot.ts'
import { fieldOptions, type GridField } from '../../core/index.ts'
import { GridTableCanvas, type GridTableCanvasProps } from '../canvas/GridTableCanvas.tsx'
import { Nearby } from '../Nearby.tsx'
import { OptionTag } from '../pickers/OptionTag.tsx'
import { heightOfTable } from '../tokens.ts'
import groupStyles from './GroupedTable.css?inline'
import { groupLabel } from './groupLabel.ts'
import type { RowGroup } from './groupRows.ts'
import { createRowGroups } from './rowGroups.ts'

addStyles(groupStyles, 'blocks')

interface GroupedTableProps extends GridTableCanvasProps {
  field: GridField
}

/** A view's rows in groups: each open one is a table with its own header and its own "New row". */
export function GroupedTable({ field, view, controller, ...props }: GroupedTableProps) {
  const groups = useMemo(() => createRowGroups(view), [view])
  const shown = useSyncExternalStore(view.store.subscribe, groups.read)
  const { collapsedValues = [] } = useSyncExternalStore(view.preferences.subscribe, view.preferences.get)
  const closed = new Set(collapsedValues)
  const firstOpen = shown.find(group => !closed.has(group.key))

  return shown.map(group => {
    const isOpen = !closed.has(group.key)
    const others = collapsedValues.filter(key => key !== group.key)
    return (
      <section key={group.key} ref={passFocusOn} className="grid-group">
        {(group.records.length > 0 || !isOpen) && (
          <GroupHeader
            field={field}
            group={group}
            isOpen={isOpen}
            onToggle={() =>
              view.preferences.patch({ collapsedValues: isOpen ? [...others, group.key] : others })
            }
          />
        )}
        {isOpen && (
          <Nearby height={heightOfTable(group.records.length, props.readonly, props.maxRows)}>
            <GridTableCanvas
              {...props}
              view={groups.viewOf(group)}
              controller={group === firstOpen ? controller : undefined}
            />
          </Nearby>
        )}
      </section>
    )
  })
}

/** A group goes with its last row. Whoever has just changed that row goes on, or undoes it, in the group that follows. */
function passFocusOn(group: HTMLElement) {
  const { parentElement } = group
  return () => {
    if (!parentElement || !group.matches(':focus-within')) return
    const place = [...parentElement.children].indexOf(group)
    // React is still about to add the row's new group.
    queueMicrotask(() => {
      const next = parentElement.children[place] ?? parentElement.lastElementChild
      const focused = next?.querySelector<HTMLElement>('.grid-cell-input') ?? next?.querySelector('button')
      focused?.focus({ preventScroll: true })
    })
  }
}

interface GroupHeaderProps {
  field: GridField
  group: RowGroup
  isOpen: boolean
  onToggle(): void
}

function GroupHeader({ field, group, isOpen, onToggle }: GroupHeaderProps) {
  return (
    <button type="button" className="grid-group-header" aria-expanded={isOpen} onClick={onToggle}>
      <Icon icon={isOpen ? ChevronDown : ChevronRight} size={16} />
      <GroupLabel field={field} group={group} />
      <span className="grid-group-count">{group.records.length}</span>
    </button>
  )
}

function GroupLabel({ field, group }: { field: GridField; group: RowGroup }) {
  const translate = useTranslate()
  if (!group.key) return <span className="grid-group-empty">{translate('memo.database.value.empty')}</span>
  const option = fieldOptions(field).find(each => each.optionId === group.key)
  return option ? <OptionTag {...option} /> : groupLabel(field, group)
}
