import { GripVertical, PanelRight, Plus } from 'lucide-react'
import { useSyncExternalStore } from 'react'
import { useTranslate } from '../../../shell/i18n.ts'
import { keepFocus } from '../../../ui/controls/keepFocus.ts'
import { Icon } from '../../../ui/Icon.tsx'
import { SIZE } from '../tokens.ts'
import type { LayoutCounter } from './layoutCounter.ts'

interface RowGutterProps {
  /** Where the row is now; null when it can't be seen. */
  rectOf(): { top: number; height: number } | null
  layout: LayoutCounter
  draggable: boolean
  onInsert(): void
  onDragStart(event: PointerEvent): void
}

/** The tools of the row under the pointer, in the page's margin. */
export function RowGutter({ rectOf, layout, draggable, onInsert, onDragStart }: RowGutterProps) {
  const translate = useTranslate()
  useSyncExternalStore(layout.subscribe, layout.get)
  const rect = rectOf()
  if (!rect || rect.top < SIZE.headerHeight - 1) return null
  return (
    <div
      className="grid-row-gutter"
      style={{ top: rect.top, height: rect.height }}
      data-grid-row-actions=""
      data-grid-chrome=""
    >
      <button
        type="button"
        tabIndex={-1}
        title={translate('memo.database.row.insertbelow')}
        aria-label={translate('memo.database.row.insertbelow')}
        onMouseDown={event => {
          event.preventDefault()
          event.stopPropagation()
          onInsert()
        }}
      >
        <Icon icon={Plus} size={16} />
      </button>
      {draggable && (
        <button
          type="button"
          tabIndex={-1}
          className="grid-row-grip"
          title={translate('memo.database.row.drag')}
          aria-label={translate('memo.database.row.drag')}
          onPointerDown={event => {
            if (event.button || !event.isPrimary) return
            event.preventDefault()
            onDragStart(event.nativeEvent)
          }}
        >
          <Icon icon={GripVertical} size={16} />
        </button>
      )}
    </div>
  )
}

/** The end of a row's first cell, from where the row under the pointer can be opened. */
export function RowEnd({
  rectOf,
  layout,
  isCovered,
  onOpen,
}: {
  rectOf(): { left: number; top: number; width: number; height: number } | null
  layout: LayoutCounter
  /** A text lies over the cell. */
  isCovered: boolean
  onOpen(): void
}) {
  useSyncExternalStore(layout.subscribe, layout.get)
  const rect = rectOf()
  if (!rect || rect.top < SIZE.headerHeight - 1) return null
  return (
    <div
      className="grid-row-end"
      // Chromium ends an undo step when an element goes: the first letter in the cell would be one by itself.
      hidden={isCovered}
      style={{ width: Math.max(rect.left + rect.width, 0), top: rect.top, height: rect.height }}
    >
      <OpenRowButton onOpen={onOpen} />
    </div>
  )
}

export function OpenRowButton({ onOpen }: { onOpen(): void }) {
  const translate = useTranslate()
  return (
    <button
      type="button"
      className="grid-row-open"
      tabIndex={-1}
      // What is typed is stored with the click: stored before, it may sort the row away from under the pointer.
      onMouseDown={keepFocus}
      onClick={event => {
        // A click on the text around it would edit that.
        event.stopPropagation()
        onOpen()
      }}
    >
      <Icon icon={PanelRight} size={14} />
      {translate('memo.database.row.open')}
    </button>
  )
}
