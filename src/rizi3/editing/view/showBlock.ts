import type { Editor } from '@tiptap/core'
import { revealFoldedPos } from '../headings/revealFoldedPos.ts'
import { FLASH_DURATION, flashBlock } from './anchorFlash.ts'
import { scrollToPlace } from './scrollToPlace.ts'

export interface ScrollTarget {
  /** What has to be seen. */
  pos: number
  /** The block that holds it. */
  blockPos: number
  flash: boolean
}

/** Unfolds what hides a block, scrolls to it, and lets it flash if wanted. */
export function showBlock(
  editor: Editor,
  { pos, blockPos, flash }: ScrollTarget,
  edge: ScrollLogicalPosition,
) {
  revealFoldedPos(editor, blockPos)
  scrollToPlace(editor.view, pos, editor.view.nodeDOM(blockPos), edge)
  if (flash) flashBlock(editor, blockPos, FLASH_DURATION)
}
