import { useEffect } from 'react'
import type { FrameProps } from '../../editing/features.ts'
import { resolveTapCaretPosition } from '../../editing/selection/resolveTapCaretPosition.ts'
import { placeCaretBetweenBlocks } from './clickToCaret.ts'

/** A click beside the text column puts the caret into the line at that height, and dragging on from there selects text. */
export function MarginCaret({ editor, scroller, column }: FrameProps) {
  useEffect(() => {
    const area = scroller.current
    if (!area) return
    let selecting = new AbortController()
    function select({ clientX, clientY }: MouseEvent, from?: number) {
      const position = resolveTapCaretPosition(editor, clientY, clientX)
      if (position === null) return
      editor
        .chain()
        .setTextSelection({ from: from ?? position, to: position })
        .focus()
        .run()
    }
    function drag(event: MouseEvent) {
      if (event.buttons === 1) select(event, editor.state.selection.anchor)
      else selecting.abort()
    }
    function press(event: MouseEvent) {
      const target = event.target as Element
      // Only the bare page: its controls, comments and the scroll bar do what they do.
      const isPage = target === area || target.contains(column.current)
      const isOnScrollBar = event.offsetX > target.clientWidth || event.offsetY > target.clientHeight
      if (!isPage || isOnScrollBar || event.button !== 0 || !editor.view.dom.isContentEditable) return
      event.preventDefault()
      if (placeCaretBetweenBlocks(editor.view, event.clientX, event.clientY)) return
      select(event, event.shiftKey ? editor.state.selection.anchor : undefined)
      selecting = new AbortController()
      document.addEventListener('mousemove', drag, { signal: selecting.signal })
    }
    area.addEventListener('mousedown', press)
    return () => {
      area.removeEventListener('mousedown', press)
      selecting.abort()
    }
  }, [editor, scroller, column])
  return null
}
