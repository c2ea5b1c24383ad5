import { useEffect } from 'react'
import type { FrameProps } from '../../editing/features.ts'
import { resolveTapCaretPosition } from '../../editing/selection/resolveTapCaretPosition.ts'
import { placeCaretBetweenBlocks } from './clickToCaret.ts'

/** A click beside the text column puts the caret into the line at that height. */
export function MarginCaret({ editor, scroller, column }: FrameProps) {
  useEffect(() => {
    const area = scroller.current
    if (!area) return
    function press(event: MouseEvent) {
      const target = event.target as Element
      // Only the bare page: its controls, comments and the scroll bar do what they do.
      const isPage = target === area || target.contains(column.current)
      const isOnScrollBar = event.offsetX > target.clientWidth || event.offsetY > target.clientHeight
      if (!isPage || isOnScrollBar || event.button !== 0 || !editor.view.dom.isContentEditable) return
      event.preventDefault()
      const { clientX, clientY } = event
      if (placeCaretBetweenBlocks(editor.view, clientX, clientY)) return
      const position = resolveTapCaretPosition(editor, clientY, clientX)
      if (position !== null) editor.chain().setTextSelection(position).focus().run()
    }
    area.addEventListener('mousedown', press)
    return () => area.removeEventListener('mousedown', press)
  }, [editor, scroller, column])
  return null
}
