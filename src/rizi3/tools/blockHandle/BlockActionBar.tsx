import { GripVertical } from 'lucide-react'
import { Suspense, useEffect, useLayoutEffect, useRef, useState } from 'react'
import { createPortal } from 'react-dom'
import type { FrameProps } from '../../editing/features.ts'
import { useTranslate } from '../../shell/i18n.ts'
import { Icon } from '../../ui/Icon.tsx'
import { toolOnDemand } from '../../ui/onDemand.ts'
import { addStyles } from '../../ui/styleRoot.ts'
import barStyles from './BlockActionBar.css?inline'
import type { FoundBlock } from './blockAtPoint.ts'
import { blockIcon } from './blockIcon.ts'
import { dropInMargin } from './dropInMargin.ts'
import { firstLineRect } from './firstLineRect.ts'
import { isBlockDragLogged } from './logBlockDrag.ts'
import { offeredActions } from './offeredActions.ts'
import { endBlockDrag, startBlockDrag } from './startBlockDrag.ts'
import { useHoveredBlock } from './useHoveredBlock.ts'

addStyles(barStyles)

/** Between the handle and its block, in px, as in the style sheet. */
const MARGIN = 8

const BlockMenu = toolOnDemand(() => import('./BlockMenu.tsx'))

/** The handle left of the block under the pointer: its kind opens the menu of the block, the grip moves it. */
export function BlockActionBar({ editor, scroller }: FrameProps) {
  const translate = useTranslate()
  const [isMenuOpen, setMenuOpen] = useState(false)
  const [isDragging, setDragging] = useState(false)
  const block = useHoveredBlock(editor, scroller, isMenuOpen || isDragging)
  const handle = useRef<HTMLDivElement>(null)
  const kind = useRef<HTMLButtonElement>(null)

  useEffect(() => {
    if (isBlockDragLogged())
      void import('./blockDragDiagnostics.ts').then(diagnostics =>
        diagnostics.installBlockDragDiagnostics(editor),
      )
  }, [editor])
  useEffect(() => (scroller.current ? dropInMargin(editor, scroller.current) : undefined), [editor, scroller])
  // Also when the text around it has moved.
  useLayoutEffect(() => {
    if (block && handle.current && scroller.current) place(handle.current, scroller.current, block)
  })
  useEffect(() => {
    if (!block) setMenuOpen(false)
  }, [block])

  useEffect(() => {
    if (!isDragging) return
    // No dragend reaches the handle when the drop has taken it away.
    const end = ({ type, buttons }: MouseEvent) => {
      if (type === 'mousemove' && buttons) return
      setDragging(false)
      scroller.current?.classList.remove('bab-dragging')
      endBlockDrag(editor)
    }
    document.addEventListener('dragend', end)
    document.addEventListener('mousemove', end)
    return () => {
      document.removeEventListener('dragend', end)
      document.removeEventListener('mousemove', end)
    }
  }, [isDragging, editor, scroller])

  function place(element: HTMLElement, area: HTMLElement, { position }: FoundBlock) {
    const target = editor.view.nodeDOM(position)
    if (!(target instanceof HTMLElement)) return
    const line = target.matches('.richkit-table') ? aboveHandles(target) : firstLineRect(target)
    const box = area.getBoundingClientRect()
    const item = target.matches('li') ? target.parentElement! : target
    element.style.top = `${line.top + line.height / 2 - box.top + area.scrollTop}px`
    const left = besideDivider(item, element.offsetWidth) ?? item.getBoundingClientRect().left
    element.style.left = `${left - box.left + area.scrollLeft}px`
  }

  /** Where the handle would cover the divider before its column, it stands on the divider's other side. */
  function besideDivider(item: Element, width: number): number | null {
    const divider = item.closest('[data-type="column"]')?.previousElementSibling?.getBoundingClientRect()
    if (!divider?.width || item.getBoundingClientRect().left - MARGIN - width >= divider.right) return null
    return divider.left + MARGIN
  }

  /** Beside a table's first row are the handles of its rows. */
  function aboveHandles(table: Element): DOMRect {
    const { left, top, width } = table.getBoundingClientRect()
    return new DOMRect(left, top - 40, width, 28)
  }

  if (!block || !scroller.current) return null
  const list = editor.state.doc.resolve(block.position).parent
  return createPortal(
    // biome-ignore lint/a11y/noStaticElementInteractions: its buttons do the same by keyboard
    <div
      ref={handle}
      className="bab-root bab-trigger-pill bab-trigger-pill--draggable"
      draggable
      onDragStart={event => {
        if (!startBlockDrag(event.nativeEvent, editor, block.position)) return event.preventDefault()
        setMenuOpen(false)
        setDragging(true)
        scroller.current?.classList.add('bab-dragging')
      }}
    >
      {offeredActions(editor, block.node).size > 0 && (
        <button
          ref={kind}
          type="button"
          aria-label={translate('memo.editor.block.actions')}
          aria-haspopup="menu"
          aria-expanded={isMenuOpen}
          onClick={() => setMenuOpen(!isMenuOpen)}
        >
          <Icon icon={blockIcon(block.node, list)} />
        </button>
      )}
      {/* biome-ignore lint/a11y/noStaticElementInteractions: the button beside it does the same */}
      {/* biome-ignore lint/a11y/useKeyWithClickEvents: the button beside it does the same */}
      <span
        className="bab-grip"
        title={translate('memo.editor.drag.block')}
        onClick={() => kind.current?.click()}
      >
        <Icon icon={GripVertical} size={14} />
      </span>
      {isMenuOpen && (
        <Suspense>
          <BlockMenu
            editor={editor}
            block={block}
            anchor={handle.current!}
            onClose={() => setMenuOpen(false)}
          />
        </Suspense>
      )}
    </div>,
    scroller.current,
  )
}
