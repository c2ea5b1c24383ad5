import { useSyncExternalStore } from 'react'
import { getRuntime } from '../../core/index.ts'
import { findLinkSpans } from '../cells/links.ts'
import { SIZE } from '../tokens.ts'
import type { LayoutCounter } from './layoutCounter.ts'

interface CellTextProps {
  text: string
  rectOf(): { left: number; top: number; width: number; height: number } | null
  layout: LayoutCounter
  /** Absent where the text can't be edited. */
  onEdit?(): void
}

/** All of a text for which its cell is too small, over the cell. */
export function CellText({ text, rectOf, layout, onEdit }: CellTextProps) {
  useSyncExternalStore(layout.subscribe, layout.get)
  const rect = rectOf()
  if (!rect || rect.top < SIZE.headerHeight - 1) return null
  const { left, top, width, height } = rect
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the keys belong to the text field of the selected cell
    // biome-ignore lint/a11y/useKeyWithClickEvents: as above
    <div
      className="grid-cell-text"
      data-editable={onEdit !== undefined}
      style={{ left: left - 1, top: top - 1, minWidth: width + 1, minHeight: height + 1 }}
      onClick={() => {
        if (getSelection()?.isCollapsed !== false) onEdit?.()
      }}
    >
      {withLinks(text)}
    </div>
  )
}

function withLinks(text: string) {
  let end = 0
  const pieces = findLinkSpans(text).flatMap(span => {
    const before = text.slice(end, span.start)
    end = span.end
    return [
      before,
      <a
        key={span.start}
        href={span.href}
        onClick={event => {
          event.preventDefault()
          event.stopPropagation()
          getRuntime().openLink?.(span.href)
        }}
      >
        {text.slice(span.start, span.end)}
      </a>,
    ]
  })
  return [...pieces, text.slice(end)]
}
