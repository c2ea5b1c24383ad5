import type { Editor } from '@tiptap/core'
import { useEffect, useRef, useState } from 'react'
import { CARD_SELECTOR } from '../cards/cardElement.ts'

/** How long the toolbar waits for a pointer that is on its way to it, in ms. */
const HIDE_DELAY = 120

/** The card under the pointer, and for a moment after the pointer has left it. */
export function useHoveredCard(editor: Editor) {
  const [card, setCard] = useState<HTMLElement | null>(null)
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined)
  const [actions] = useState(() => ({
    keep: () => clearTimeout(timer.current),
    hide: () => setCard(null),
    hideLater() {
      clearTimeout(timer.current)
      timer.current = setTimeout(() => setCard(null), HIDE_DELAY)
    },
  }))
  const { keep, hideLater } = actions

  useEffect(() => {
    const wrapper = editor.view.dom.closest<HTMLElement>('.simple-editor-wrapper')
    const look = ({ target }: MouseEvent) => {
      const hovered = target instanceof Element ? target.closest<HTMLElement>(CARD_SELECTOR) : null
      if (!hovered) return hideLater()
      keep()
      setCard(hovered)
    }
    wrapper?.addEventListener('mouseover', look)
    wrapper?.addEventListener('mouseleave', hideLater)
    return () => {
      keep()
      wrapper?.removeEventListener('mouseover', look)
      wrapper?.removeEventListener('mouseleave', hideLater)
    }
  }, [editor, keep, hideLater])

  useEffect(() => {
    if (!card) return undefined
    const { hide } = actions
    const look = () => {
      if (!card.isConnected) hide()
    }
    document.addEventListener('dragstart', hide, true)
    editor.on('update', look)
    return () => {
      document.removeEventListener('dragstart', hide, true)
      editor.off('update', look)
    }
  }, [card, editor, actions])

  return { card, ...actions }
}
