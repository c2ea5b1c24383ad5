import { ChevronDown, ChevronRight } from 'lucide-react'
import { type RefObject, useEffect, useMemo, useRef, useState, useSyncExternalStore } from 'react'
import { useTranslate } from '../../../shell/i18n.ts'
import { Icon } from '../../../ui/Icon.tsx'
import { addStyles } from '../../../ui/styleRoot.ts'
import { fieldOptions, type GridField } from '../../core/index.ts'
import { GridTableCanvas, type GridTableCanvasProps } from '../canvas/GridTableCanvas.tsx'
import { OptionTag } from '../pickers/OptionTag.tsx'
import { mostHeight, SIZE } from '../tokens.ts'
import groupStyles from './GroupedTable.css?inline'
import { groupLabel } from './groupLabel.ts'
import type { RowGroup } from './groupRows.ts'
import { createRowGroups } from './rowGroups.ts'

addStyles(groupStyles, 'blocks')

interface GroupedTableProps extends GridTableCanvasProps {
  field: GridField
}

/** A view's rows in groups: each open one is a table with its own header and its own "New row". */
export function GroupedTable({ field, view, newRow, ...props }: GroupedTableProps) {
  const groups = useMemo(() => createRowGroups(view), [view])
  const shown = useSyncExternalStore(view.store.subscribe, groups.read)
  const { collapsedValues = [] } = useSyncExternalStore(view.preferences.subscribe, view.preferences.get)
  const closed = new Set(collapsedValues)
  const firstOpen = shown.find(group => !closed.has(group.key))

  if (!shown.length) return <GridTableCanvas {...props} view={view} newRow={newRow} />
  return shown.map(group => {
    const isOpen = !closed.has(group.key)
    const others = collapsedValues.filter(key => key !== group.key)
    return (
      <section key={group.key} className="grid-group">
        <GroupHeader
          field={field}
          group={group}
          isOpen={isOpen}
          onToggle={() =>
            view.preferences.patch({ collapsedValues: isOpen ? [...others, group.key] : others })
          }
        />
        {isOpen && (
          <NearbyTable
            {...props}
            view={groups.viewOf(group)}
            rowCount={group.records.length}
            newRow={group === firstOpen ? newRow : undefined}
          />
        )}
      </section>
    )
  })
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

interface NearbyTableProps extends GridTableCanvasProps {
  rowCount: number
}

/** A canvas costs memory, so there is one only near what can be seen, or where somebody works. */
function NearbyTable({ rowCount, ...props }: NearbyTableProps) {
  const box = useRef<HTMLDivElement>(null)
  const isNear = useIsNear(box)
  const tableHeight = Math.min(SIZE.headerHeight + rowCount * SIZE.rowHeight, mostHeight(props.maxRows))
  const height = tableHeight + (props.readonly ? 0 : SIZE.rowHeight)
  return (
    <div ref={box} style={isNear ? undefined : { height }}>
      {isNear && <GridTableCanvas {...props} />}
    </div>
  )
}

function useIsNear(box: RefObject<HTMLElement | null>): boolean {
  const [isNear, setIsNear] = useState(false)
  useEffect(() => {
    const element = box.current!
    const observer = new IntersectionObserver(
      entries => setIsNear(entries.at(-1)!.isIntersecting || element.matches(':focus-within')),
      { rootMargin: '800px' },
    )
    observer.observe(element)
    return () => observer.disconnect()
  }, [box])
  return isNear
}
