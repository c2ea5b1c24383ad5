import { type ReactNode, useEffect, useLayoutEffect, useRef, useSyncExternalStore } from 'react'
import { getRuntime } from '../../core/index.ts'
import { findLinkSpans } from '../cells/links.ts'
import { saveBeforeLeaving } from '../saveBeforeLeaving.ts'
import { SIZE } from '../tokens.ts'
import { createTextEditor, type LeaveKey } from './createTextEditor.ts'
import type { LayoutCounter } from './layoutCounter.ts'
import { OpenRowButton } from './RowGutter.tsx'

/** So long a click on a link waits for a second one, which edits the text, in ms. */
const DOUBLE_CLICK = 250

interface CellTextProps {
  text: string
  /** Of the field. */
  label: string
  rectOf(): { left: number; top: number; width: number; height: number } | null
  layout: LayoutCounter
}

interface CellTextViewProps extends CellTextProps {
  /** Absent where the text can't be edited. */
  onEdit?(): void
  /** Present where the text lies over the button that opens its row. */
  onOpenRow?(): void
  /** Somebody pressed beside it. */
  onClose(): void
}

/** All of a text for which its cell is too small, over the cell. */
export function CellTextView({ text, onEdit, onOpenRow, onClose, ...place }: CellTextViewProps) {
  const opening = useRef<ReturnType<typeof setTimeout>>(undefined)
  /** The click that ends the tap by which the text was opened isn't meant for it. */
  const isPressed = useRef(false)
  const close = useRef(onClose)
  close.current = onClose
  useEffect(() => {
    const onPress = (event: Event) => {
      const [target] = event.composedPath() as Element[]
      isPressed.current = target.closest('.grid-cell-text') !== null
      if (!isPressed.current) close.current()
    }
    document.addEventListener('pointerdown', onPress, true)
    return () => document.removeEventListener('pointerdown', onPress, true)
  }, [])
  // biome-ignore lint/correctness/useExhaustiveDependencies: another text has other links
  useEffect(() => () => clearTimeout(opening.current), [text])

  return (
    <CellTextBox
      {...place}
      isEditable={onEdit !== undefined}
      // Nor is its `mousedown`, which would take the focus from the table.
      onMouseDown={event => isPressed.current || event.preventDefault()}
      onClick={event => {
        clearTimeout(opening.current)
        if (event.detail && !isPressed.current) return
        const href = (event.target as Element).closest('a')?.getAttribute('href')
        if (!href) {
          // A drag selects text to copy; a double click selects a word, but wants to edit.
          if (event.detail > 1 || getSelection()?.isCollapsed !== false) onEdit?.()
          return
        }
        event.preventDefault()
        const open = () => getRuntime().openLink?.(href)
        const isModified = event.metaKey || event.ctrlKey || event.altKey || event.shiftKey
        const isSure = !onEdit || !event.detail || isModified
        if (isSure) open()
        else if (event.detail > 1) onEdit()
        else opening.current = setTimeout(open, DOUBLE_CLICK)
      }}
    >
      {onOpenRow && <OpenRowButton onOpen={onOpenRow} />}
      {withLinks(text)}
    </CellTextBox>
  )
}

interface CellTextEditorProps extends CellTextProps {
  /** Called at the end and before the page may end, if the text was changed. `seen` is what it was at first. */
  onCommit(text: string, seen: string): void
  /** A key leaves the focus with nobody. */
  onClose(key?: LeaveKey): void
}

/** Edits a text with links, over its cell. What was typed counts however the editor goes, except with Escape. */
export function CellTextEditor({ text, onCommit, onClose, ...place }: CellTextEditorProps) {
  const box = useRef<HTMLDivElement>(null)
  const latest = useRef({ onCommit, onClose })
  latest.current = { onCommit, onClose }

  // biome-ignore lint/correctness/useExhaustiveDependencies: an open editor keeps its text whatever arrives meanwhile
  useEffect(() => {
    let stored = text.replace(/\r\n?/g, '\n')
    let draft = stored
    function save() {
      if (draft !== stored) latest.current.onCommit(draft, stored)
      stored = draft
      return true
    }
    const endSaving = saveBeforeLeaving(save)
    const editor = createTextEditor(box.current!, {
      text: stored,
      label: place.label,
      onChange(next) {
        draft = next
      },
      onLeave(key) {
        if (key === 'Escape') draft = stored
        latest.current.onClose(key)
      },
    })
    return () => {
      editor.destroy()
      endSaving()
    }
  }, [])

  return (
    <CellTextBox {...place} isEditable isEdited>
      <div ref={box} />
    </CellTextBox>
  )
}

interface CellTextBoxProps extends Omit<CellTextProps, 'text'> {
  isEditable: boolean
  /** What is typed stays in sight while the table scrolls. */
  isEdited?: boolean
  onMouseDown?(event: React.MouseEvent): void
  onClick?(event: React.MouseEvent): void
  children: ReactNode
}

/** Lies over a cell and follows it. */
function CellTextBox({ label, rectOf, layout, isEditable, isEdited, children, ...mouse }: CellTextBoxProps) {
  useSyncExternalStore(layout.subscribe, layout.get)
  const box = useRef<HTMLElement>(null)
  // Beside the edge of the window, the text grows into the page.
  const keepInWindow = () => {
    const { style } = box.current!
    style.transform = ''
    const { right, bottom } = box.current!.getBoundingClientRect()
    const back = (edge: number, size: number) => Math.min(0, size - 8 - edge)
    style.transform = `translate(${back(right, innerWidth)}px, ${back(bottom, innerHeight)}px)`
  }
  useLayoutEffect(keepInWindow)
  // An editor comes into its box later, and grows with what is typed.
  // biome-ignore lint/correctness/useExhaustiveDependencies: it reads nothing but the element
  useEffect(() => {
    const observer = new ResizeObserver(keepInWindow)
    observer.observe(box.current!)
    return () => observer.disconnect()
  }, [])
  const rect = rectOf()
  const isSeen = rect && (isEdited || rect.top >= SIZE.headerHeight - 1)
  const { left = 0, top = 0, width = 0, height = 0 } = rect ?? {}
  const topInSight = `clamp(${SIZE.headerHeight}px, ${top}px, 100% - ${height}px)`
  return (
    // biome-ignore lint/a11y/useKeyWithClickEvents: the keys belong to the text field of the selected cell
    <section
      ref={box}
      className="grid-cell-text"
      aria-label={label}
      data-editable={isEditable}
      hidden={!isSeen}
      style={{
        left: left - 1,
        top: isEdited ? topInSight : top - 1,
        minWidth: `min(${width + 1}px, 100vw - 16px)`,
        minHeight: height + 1,
      }}
      onMouseDown={mouse.onMouseDown}
      onClick={mouse.onClick}
    >
      {children}
    </section>
  )
}

function withLinks(text: string) {
  let end = 0
  const pieces = findLinkSpans(text).flatMap(span => {
    const before = text.slice(end, span.start)
    end = span.end
    return [
      before,
      <a key={span.start} href={span.href}>
        {text.slice(span.start, span.end)}
      </a>,
    ]
  })
  return [...pieces, text.slice(end)]
}
