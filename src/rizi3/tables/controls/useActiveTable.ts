import type { Editor } from '@tiptap/core'
import { findTable } from '@tiptap/pm/tables'
import { type RefObject, useEffect, useState } from 'react'
import { selectedLines } from '../selection/lineSelection.ts'

/** How long the handles stay after the pointer has left the table, in ms. */
const LEAVE_DELAY = 120

/**
 * The frame of the table that shows its handles: the one under the pointer, or where there is none, the one with the
 * caret. A table with selected lines keeps them.
 */
export function useActiveTable(
  editor: Editor,
  scroller: RefObject<HTMLElement | null>,
  hasPointer: boolean,
): HTMLElement | null {
  const [frame, setFrame] = useState<HTMLElement | null>(null)

  useEffect(() => {
    const area = scroller.current
    if (!area) return
    let timer: ReturnType<typeof setTimeout> | undefined

    function frameAt(pos: number | undefined): HTMLElement | null {
      const dom = pos === undefined ? null : editor.view.nodeDOM(pos)
      return dom instanceof HTMLElement ? dom : null
    }
    function move({ target, buttons }: MouseEvent) {
      if (buttons || editor.isDestroyed) return
      const found = (target as Element).closest<HTMLElement>('.richkit-table')
      if (found && editor.view.dom.contains(found)) {
        clearTimeout(timer)
        timer = undefined
        if (!selectedLines(editor.state)) setFrame(found)
      } else timer ??= setTimeout(leave, LEAVE_DELAY)
    }
    function leave() {
      timer = undefined
      if (!editor.isDestroyed) setFrame(frameAt(selectedLines(editor.state)?.tablePos))
    }
    function follow() {
      const lines = selectedLines(editor.state)
      const caret = hasPointer ? undefined : findTable(editor.state.selection.$from)?.pos
      if (lines) setFrame(frameAt(lines.tablePos))
      else if (!hasPointer) setFrame(frameAt(caret))
      else setFrame(before => (before?.isConnected ? before : null))
    }
    if (hasPointer) {
      area.addEventListener('mousemove', move)
      area.addEventListener('mouseleave', leave)
    }
    editor.on('transaction', follow)
    follow()
    return () => {
      clearTimeout(timer)
      area.removeEventListener('mousemove', move)
      area.removeEventListener('mouseleave', leave)
      editor.off('transaction', follow)
    }
  }, [editor, scroller, hasPointer])

  return frame
}
