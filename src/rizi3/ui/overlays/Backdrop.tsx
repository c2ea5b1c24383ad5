import { type ReactNode, useLayoutEffect, useRef } from 'react'
import { addStyles } from '../styleRoot.ts'
import backdropStyles from './Backdrop.css?inline'

addStyles(backdropStyles)

/** A button whose menu or popover is open. The submenus of a sheet unfold inside it and close with it. */
const OPENER_OF_PANEL = '[aria-haspopup][aria-expanded="true"]:not([role="menuitem"])'

interface BackdropProps {
  /** Called for a press beside what stands on it. */
  onPress(): void
  children: ReactNode
}

/** Dims the page behind a dialog or a sheet, keeps it from scrolling, and leaves room for the on-screen keyboard. */
export function Backdrop({ onPress, children }: BackdropProps) {
  const ref = useRef<HTMLDivElement>(null)
  const beganBeside = useRef(false)
  useLayoutEffect(() => holdPageStill(ref.current!), [])
  useLayoutEffect(() => fitVisibleArea(ref.current!), [])
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the keyboard has Escape
    // biome-ignore lint/a11y/useKeyWithClickEvents: the keyboard has Escape
    <div
      ref={ref}
      className="richkit-backdrop"
      // Selecting text beyond the edge also ends in a click here, and so does the press that closes a menu inside.
      onPointerDownCapture={({ target, currentTarget }) => {
        beganBeside.current = target === currentTarget && !currentTarget.querySelector(OPENER_OF_PANEL)
      }}
      // A click, not a press: otherwise the finger that closes a sheet would also hit what lies under it.
      onClick={event => beganBeside.current && event.target === event.currentTarget && onPress()}
    >
      {children}
    </div>
  )
}

function holdPageStill(backdrop: HTMLElement): () => void {
  const hold = (event: Event) => event.target === backdrop && event.preventDefault()
  backdrop.addEventListener('wheel', hold, { passive: false })
  backdrop.addEventListener('touchmove', hold, { passive: false })
  return () => {
    backdrop.removeEventListener('wheel', hold)
    backdrop.removeEventListener('touchmove', hold)
  }
}

function fitVisibleArea(backdrop: HTMLElement): () => void {
  const area = window.visualViewport
  if (!area) return () => {}
  const follow = () => {
    backdrop.style.top = `${area.offsetTop}px`
    backdrop.style.height = `${area.height}px`
  }
  follow()
  area.addEventListener('resize', follow)
  area.addEventListener('scroll', follow)
  return () => {
    area.removeEventListener('resize', follow)
    area.removeEventListener('scroll', follow)
  }
}
