import type { Editor } from '@tiptap/core'
import type { Selection, Transaction } from '@tiptap/pm/state'
import { type RefObject, useEffect, useRef, useState } from 'react'
import { findBlock } from '../../editing/yjs/relativePositions.ts'
import { comesFromSharedDocument } from '../../editing/yjs/repairDocument.ts'
import { blockAtPoint, type FoundBlock } from './blockAtPoint.ts'

/** How long the handle waits before it goes, in ms. */
const LEAVE_DELAY = 120

/** In px. */
const NEAR = 28

/**
 * The block beside which the pointer is. It stays the same while `isHeld`, and follows its block while others write;
 * writing hides it.
 */
export function useHoveredBlock(
  editor: Editor,
  scroller: RefObject<HTMLElement | null>,
  isHeld: boolean,
): FoundBlock | null {
  const [block, setBlock] = useState<FoundBlock | null>(null)
  const held = useRef(isHeld)
  held.current = isHeld
  const shown = useRef(block)
  shown.current = block

  useEffect(() => {
    const area = scroller.current
    if (!area) return
    const { view } = editor
    let frame = 0
    let timer: ReturnType<typeof setTimeout>
    // Not as an updater: React keeps those until it draws, and with them each transaction and its documents.
    function set(found: FoundBlock | null) {
      const { position, node } = shown.current ?? {}
      if (position === found?.position && node === found?.node) return
      shown.current = found
      setBlock(found)
    }
    const show = (found: FoundBlock | null) => {
      if (!held.current) set(found)
    }

    function move({ clientX, clientY, movementX, movementY, buttons, target }: MouseEvent) {
      clearTimeout(timer)
      cancelAnimationFrame(frame)
      // The handle itself, and whoever selects text or drags something.
      if (buttons || (target as Element).closest('.bab-root')) return
      // That of a table stands above it, beside the block above. On the way there, the pointer may cross that block sideways.
      const handle = shown.current?.node.type.name === 'table' && area!.querySelector('.bab-root')
      const isOnBlock = target !== view.dom && view.dom.contains(target as Element)
      const isOnTheWay = !isOnBlock || -movementX > Math.abs(movementY)
      if (handle && isOnTheWay && isNear(handle.getBoundingClientRect(), clientX, clientY)) return
      // A divider is the margin of the column behind it: the pointer crosses it on the way to a handle there.
      const divider = (target as Element).closest('[data-column-tool]')
      const x = divider ? divider.getBoundingClientRect().right + 1 : clientX
      frame = requestAnimationFrame(() => {
        if (editor.isDestroyed) return
        const found = editor.isEditable ? blockAtPoint(view, x, clientY) : null
        show(found && !isSelectedWithOthers(found, editor.state.selection) ? found : null)
      })
    }
    function leave() {
      cancelAnimationFrame(frame)
      timer = setTimeout(() => show(null), LEAVE_DELAY)
    }
    function follow({ transaction }: { transaction: Transaction }) {
      if (!transaction.docChanged) return
      const { id } = shown.current?.node.attrs ?? {}
      // A press on the handle takes the focus from a caption or formula, which saves it.
      const isWriting = view.hasFocus() && !comesFromSharedDocument(transaction)
      const stays = id && (held.current || !isWriting)
      set(stays ? findBlock(editor.state.doc, id) : null)
    }
    area.addEventListener('mousemove', move)
    area.addEventListener('mouseleave', leave)
    editor.on('transaction', follow)
    return () => {
      cancelAnimationFrame(frame)
      clearTimeout(timer)
      area.removeEventListener('mousemove', move)
      area.removeEventListener('mouseleave', leave)
      editor.off('transaction', follow)
    }
  }, [editor, scroller])

  return block
}

function isNear({ left, right, top, bottom }: DOMRect, x: number, y: number): boolean {
  return x > left - NEAR && x < right + NEAR && y > top - NEAR && y < bottom + NEAR
}

/** Beside several selected blocks, a handle would promise to move them all. */
function isSelectedWithOthers({ position, node }: FoundBlock, { from, to }: Selection): boolean {
  const end = position + node.nodeSize
  return from < end && position < to && (from < position || end < to)
}
