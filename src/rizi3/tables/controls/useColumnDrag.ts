import type { Editor } from '@tiptap/core'
import { type PointerEvent as ReactPointerEvent, useEffect, useRef, useState } from 'react'
import { asOneUndoStep } from '../../editing/yjs/asOneUndoStep.ts'
import { startColumnResize } from '../view/columnWidths.ts'
import { alignGuidesFor, nearestAlignGuide, visibleAlignGuides } from './alignGuides.ts'
import { tableOfFrame } from './tableLayout.ts'

/** Drags the right border of a column. Gives the guides to show beside it, as places in the window. */
export function useColumnDrag(editor: Editor, frame: HTMLElement) {
  const [guides, setGuides] = useState<readonly number[]>([])
  const cancel = useRef<() => void>(undefined)
  useEffect(() => () => cancel.current?.(), [])

  function start(event: ReactPointerEvent, column: number) {
    const border = event.target as HTMLElement
    const table = tableOfFrame(editor, frame)
    const startX = border.getBoundingClientRect().left + border.offsetWidth / 2
    const resize = table && startColumnResize(editor, table.pos, column, startX)
    if (!resize) return
    event.preventDefault()
    const edges = event.pointerType === 'touch' ? [] : alignGuidesFor(frame)
    const offset = event.clientX - startX
    const wrapper = frame.querySelector<HTMLElement>('.tableWrapper')!
    const listening = new AbortController()
    const { signal } = listening
    border.setPointerCapture(event.pointerId)
    border.classList.add('is-dragging')
    // The pinned header of a table that fits would stick to a box that scrolls.
    if (!frame.matches('.is-fitting')) wrapper.style.overflowX = 'hidden'

    function move({ clientX }: PointerEvent) {
      const place = clientX - offset
      const guide = nearestAlignGuide(place, edges)
      resize!.move(guide?.snaps ? guide.place : place)
      setGuides(visibleAlignGuides(place, edges))
    }
    function end() {
      listening.abort()
      cancel.current = undefined
      border.classList.remove('is-dragging')
      wrapper.style.overflowX = ''
      setGuides([])
      asOneUndoStep(editor, () => resize!.end())
      // Undo is the editor's.
      if (event.pointerType === 'mouse' && !editor.isDestroyed) editor.view.focus()
    }
    border.addEventListener('pointermove', move, { signal })
    // Also when the browser takes the pointer away.
    border.addEventListener('lostpointercapture', end, { signal })
    cancel.current = end
  }

  return { guides, start }
}
