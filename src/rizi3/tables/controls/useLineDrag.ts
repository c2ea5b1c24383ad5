import type { Editor } from '@tiptap/core'
import { type DragEvent as ReactDragEvent, useEffect, useRef, useState } from 'react'
import { dismissEditorFocus } from '../../editing/focus/focusGuards.ts'
import { asOneUndoStep } from '../../editing/yjs/asOneUndoStep.ts'
import { captureLineIdentity, resolveLineIdentity } from '../operations/lineIdentity.ts'
import { expandLines, moveLinesTo, moveLineTo } from '../operations/moveLines.ts'
import type { LineOrientation } from '../operations/resolveTable.ts'
import { selectedLines, selectLines, showLinesAs, unselectLines } from '../selection/lineSelection.ts'
import { createDragCountGhost } from './dragCountGhost.ts'
import { lineAt, measureTable, tableOfFrame } from './tableLayout.ts'

/** Where the dragged lines will stand: before or after a line. */
export interface DropLine {
  orientation: LineOrientation
  index: number
  isAfter: boolean
}

/** Drags whole rows or columns by their handles. They are followed by their ids while others change the table. */
export function useLineDrag(editor: Editor, frame: HTMLElement) {
  const [dropLine, setDropLine] = useState<DropLine | null>(null)
  const endDrag = useRef<() => void>(undefined)
  useEffect(() => () => endDrag.current?.(), [])

  function start(event: ReactDragEvent, orientation: LineOrientation, index: number) {
    const table = tableOfFrame(editor, frame)
    const { dataTransfer } = event
    const grabbed = captureLineIdentity(table?.node, orientation, [index])
    if (!table || !grabbed) return event.preventDefault()
    const chosen = selectedLines(editor.state)
    const isAmongChosen = chosen?.orientation === orientation && chosen.indices.includes(index)
    const indices = expandLines(table, orientation, isAmongChosen ? chosen.indices : [index])

    const ghost = createDragCountGhost(orientation, indices.length)
    dataTransfer.setDragImage(ghost, 0, 0)
    dataTransfer.setData('text/plain', orientation === 'row' ? 'orvik-table-row' : 'orvik-table-col')
    dataTransfer.effectAllowed = 'move'
    selectLines(editor, { tablePos: table.pos, orientation, indices })
    // Chrome ends a drag whose element changes in the same task.
    setTimeout(() => {
      ghost.remove()
      showLinesAs(editor, 'dragging')
    })

    const handle = event.target as HTMLElement
    const listening = new AbortController()
    const capture = { capture: true, signal: listening.signal }
    let hasMoved = false

    function targetAt({ clientX, clientY }: DragEvent): DropLine | null {
      const layout = measureTable(editor, frame)
      const lines = selectedLines(editor.state)
      const now = tableOfFrame(editor, frame)
      const from = resolveLineIdentity(now?.node, grabbed!)?.[0]
      if (!layout || !lines || !now || from === undefined) return null
      const origin = frame.getBoundingClientRect()
      const hovered =
        orientation === 'row'
          ? // A pinned header stands before the rows that it hides: the first one below it counts.
            lineAt(layout.rows, clientY - origin.top, layout.isHeaderPinned ? 1 : 0)
          : lineAt(layout.columns, clientX - origin.left)
      const group = expandLines(now, orientation, [hovered])
      if (group.some(line => lines.indices.includes(line))) return null
      const isAfter = hovered > from
      return { orientation, index: isAfter ? group.at(-1)! : group[0], isAfter }
    }
    /** ProseMirror and other drop targets must not see it: they would insert the marker text. */
    function take(dragged: DragEvent) {
      dragged.preventDefault()
      dragged.stopPropagation()
    }
    function over(dragged: DragEvent) {
      take(dragged)
      if (dragged.dataTransfer) dragged.dataTransfer.dropEffect = 'move'
      const next = targetAt(dragged)
      setDropLine(before =>
        before?.index === next?.index && before?.isAfter === next?.isAfter ? before : next,
      )
    }
    function drop(dragged: DragEvent) {
      take(dragged)
      const target = targetAt(dragged)
      const lines = selectedLines(editor.state)
      const now = tableOfFrame(editor, frame)
      const from = resolveLineIdentity(now?.node, grabbed!)?.[0]
      if (!target || !lines || !now || from === undefined) return
      hasMoved = asOneUndoStep(editor, () =>
        lines.indices.length > 1
          ? moveLinesTo(editor, now.pos, orientation, lines.indices, from, target.index)
          : moveLineTo(editor, now.pos, orientation, from, target.index),
      )
    }
    function end() {
      listening.abort()
      endDrag.current = undefined
      setDropLine(null)
      if (editor.isDestroyed) return
      // Backspace would empty lines that stay selected after a drag was given up.
      if (!hasMoved) return unselectLines(editor)
      // The caret has not moved along.
      selectLines(editor, selectedLines(editor.state))
      dismissEditorFocus()
    }
    // WebKit refuses a drop right after a "dragenter" that nobody has prevented, as on a handle.
    window.addEventListener('dragenter', take, capture)
    window.addEventListener('dragover', over, capture)
    window.addEventListener('drop', drop, capture)
    // A handle that leaves the page gets it, and nobody else.
    handle.addEventListener('dragend', end, { signal: listening.signal })
    handle.ownerDocument.addEventListener('dragend', end, capture)
    endDrag.current = end
  }

  return { dropLine, start }
}
