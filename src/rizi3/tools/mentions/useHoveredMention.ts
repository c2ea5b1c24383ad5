import type { Editor } from '@tiptap/core'
import type { Transaction } from '@tiptap/pm/state'
import { useEffect, useMemo, useRef, useState } from 'react'
import { comesFromSharedDocument } from '../../editing/yjs/repairDocument.ts'

export interface HoveredMention {
  id: string
  label: string
  chip: Element
}

const OPEN_DELAY = 600
const CLOSE_DELAY = 300
/** Whoever has pressed something in the card may leave it for a moment. */
const PRESSED_CLOSE_DELAY = 2000

/** The mention on which the pointer rests. Not the user's own: there is nothing to grant. */
export function useHoveredMention(editor: Editor | null, ownId: string | undefined) {
  const [mention, setMention] = useState<HoveredMention | null>(null)
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined)
  const isPressed = useRef(false)

  const later = useMemo(
    () => (next: HoveredMention | null, delay: number) => {
      clearTimeout(timer.current)
      timer.current = setTimeout(() => {
        isPressed.current = false
        setMention(next)
      }, delay)
    },
    [],
  )

  useEffect(() => {
    if (!editor) return
    const { dom } = editor.view
    const chipIn = (target: EventTarget | null) =>
      target instanceof Element ? target.closest<HTMLElement>('.mention-chip') : null
    const enter = ({ target }: Event) => {
      const chip = chipIn(target)
      const { mentionId: id = '', mentionLabel: label = '' } = chip?.dataset ?? {}
      if (chip && id !== ownId) later({ id, label, chip }, OPEN_DELAY)
    }
    const leave = ({ target }: Event) => {
      if (chipIn(target)) later(null, CLOSE_DELAY)
    }
    // A colleague's edit moves the selection, too.
    const close = ({ transaction }: { transaction: Transaction }) => {
      if (!comesFromSharedDocument(transaction)) setMention(null)
    }
    dom.addEventListener('mouseover', enter)
    dom.addEventListener('mouseout', leave)
    // The host shows the person there.
    dom.addEventListener('click', leave)
    editor.on('selectionUpdate', close)
    return () => {
      clearTimeout(timer.current)
      setMention(null)
      dom.removeEventListener('mouseover', enter)
      dom.removeEventListener('mouseout', leave)
      dom.removeEventListener('click', leave)
      editor.off('selectionUpdate', close)
    }
  }, [editor, ownId, later])

  return {
    mention,
    close: () => setMention(null),
    cardHandlers: {
      onMouseEnter: () => clearTimeout(timer.current),
      onMouseLeave: () => later(null, isPressed.current ? PRESSED_CLOSE_DELAY : CLOSE_DELAY),
      onMouseDown: () => {
        isPressed.current = true
        clearTimeout(timer.current)
      },
    },
  }
}
