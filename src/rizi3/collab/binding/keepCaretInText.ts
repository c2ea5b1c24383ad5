import type { ResolvedPos } from '@tiptap/pm/model'
import { Selection } from '@tiptap/pm/state'
import type { ProsemirrorBinding } from '@tiptap/y-tiptap'
import * as Y from 'yjs'
import { LEAF } from './addLetters.ts'
import { mergedCell } from './mergedCell.ts'

/**
 * Keeps the caret in place while others write in the same text. After a remote change y-tiptap distrusts the relative
 * position of a caret whose block has another text now, and falls back to the old offset, which leads into the middle of a
 * word. It gets no offset to fall back to while the caret's Y.XmlText still exists. A move deletes a block and writes it anew
 * with the same id: the caret goes along. Returns what ends this.
 */
export function keepCaretInText(binding: ProsemirrorBinding): () => void {
  const { doc } = binding
  /** Letters before the caret that the moved block lacks until whoever moved it has put them there. */
  let awaited: { text: Y.XmlText; offset: number; letters: string } | null = null

  function isInLiveText(position: Y.RelativePosition): boolean {
    const found = Y.createAbsolutePositionFromRelativePosition(position, doc)
    return Boolean(found && !found.type._item?.deleted)
  }

  /** The place of an offset of the shown document in the block's copy, if the block was moved, or in what it was joined to. */
  function inMovedBlock(offset: number): Y.RelativePosition | null {
    const shown = binding.prosemirrorView?.state.doc
    if (!shown || !(offset >= 0 && offset <= shown.content.size)) return null
    const $caret = shown.resolve(offset)
    const { parent } = $caret
    const block = parent.isTextblock && parent.attrs.id ? elementWithId(binding.type, parent.attrs.id) : null
    if (block) return inCopy(block, $caret)
    const merged = mergedCell($caret, id => {
      const cell = elementWithId(binding.type, id)
      return (
        cell && {
          colspan: Number(cell.getAttribute('colspan')),
          rowspan: Number(cell.getAttribute('rowspan')),
        }
      )
    })
    const last = merged && lastTextIn(elementWithId(binding.type, merged)!)
    if (last) return Y.createRelativePositionFromTypeIndex(last, last.length, -1)
    return parent.isTextblock ? inJoinedLine($caret) : null
  }

  /** The same in the line before, if that has grown. */
  function inJoinedLine($caret: ResolvedPos): Y.RelativePosition | null {
    const above = Selection.findFrom($caret.doc.resolve($caret.before()), -1, true)?.$head.parent
    const line = above?.attrs.id ? elementWithId(binding.type, above.attrs.id) : null
    if (!line || lengthOf(line) <= above!.content.size) return null
    return inCopy(line, $caret, above!.content.size)
  }

  /** The place in a block that holds the caret's text from `start` on. What it still lacks before the caret is awaited there. */
  function inCopy(copy: Y.XmlElement, $caret: ResolvedPos, start = 0): Y.RelativePosition {
    const position = positionIn(copy, start + offsetInCopy(copy, $caret, start))
    const found = Y.createAbsolutePositionFromRelativePosition(position, doc)
    awaited = null
    if (found?.type instanceof Y.XmlText && copy.length === 1) {
      const letters = $caret.parent.textBetween(0, $caret.parentOffset, '', LEAF).slice(found.index - start)
      if (letters) awaited = { text: found.type, offset: found.index, letters }
    }
    return position
  }

  /** Moves a caret that still waits there behind those of the awaited letters that have come. */
  function behindAwaited(position: Y.RelativePosition): Y.RelativePosition {
    const found = awaited && Y.createAbsolutePositionFromRelativePosition(position, doc)
    if (!awaited || found?.type !== awaited.text || found.index !== awaited.offset) return position
    const { text, offset, letters } = awaited
    const behind = textIn(text).slice(offset)
    let length = 0
    while (length < letters.length && behind[length] === letters[length]) length++
    const rest = letters.slice(length)
    awaited = rest ? { text, offset: offset + length, letters: rest } : null
    return Y.createRelativePositionFromTypeIndex(text, offset + length, -1)
  }

  function follow(position: Y.RelativePosition, offset: number) {
    if (isInLiveText(position)) return { position: behindAwaited(position), offset: -1 }
    const moved = inMovedBlock(offset)
    return moved ? { position: moved, offset: -1 } : { position, offset }
  }

  function followText() {
    const selection = binding.beforeTransactionSelection
    if (!selection) return
    const head = follow(selection.head, selection.absHead)
    const isCaret = selection.absAnchor === selection.absHead
    const anchor = isCaret ? head : follow(selection.anchor, selection.absAnchor)
    binding.beforeTransactionSelection = {
      ...selection,
      anchor: anchor.position,
      absAnchor: anchor.offset,
      head: head.position,
      absHead: head.offset,
    }
  }

  doc.on('beforeObserverCalls', followText)
  return () => doc.off('beforeObserverCalls', followText)
}

function elementWithId(shared: Y.XmlFragment, id: string): Y.XmlElement | null {
  for (const child of shared.toArray()) {
    if (!(child instanceof Y.XmlElement)) continue
    const found = child.getAttribute('id') === id ? child : elementWithId(child, id)
    if (found) return found
  }
  return null
}

function lastTextIn(shared: Y.XmlElement): Y.XmlText | Y.XmlElement {
  const last = shared.length ? shared.get(shared.length - 1) : null
  return last instanceof Y.XmlElement ? lastTextIn(last) : (last ?? shared)
}

/** While letters of the caret's text are still on their way into its copy, what stands behind the caret tells the place. */
function offsetInCopy(copy: Y.XmlElement, { parent, parentOffset }: ResolvedPos, start: number): number {
  const text = copy
    .toArray()
    .map(child => (child instanceof Y.XmlText ? textIn(child) : LEAF))
    .join('')
    .slice(start)
  const before = parent.textBetween(0, parentOffset, '', LEAF)
  const behind = parent.textBetween(parentOffset, parent.content.size, '', LEAF)
  return !text.startsWith(before) && text.endsWith(behind) ? text.length - behind.length : parentOffset
}

function textIn(text: Y.XmlText): string {
  const runs: { insert: unknown }[] = text.toDelta()
  return runs.map(({ insert }) => (typeof insert === 'string' ? insert : LEAF)).join('')
}

function lengthOf(block: Y.XmlElement): number {
  return block.toArray().reduce((sum, child) => sum + (child instanceof Y.XmlText ? child.length : 1), 0)
}

/** The position behind so much text and inline nodes of a textblock, or its end. */
function positionIn(block: Y.XmlElement, offset: number): Y.RelativePosition {
  let rest = offset
  let last: Y.XmlText | undefined
  for (const child of block.toArray()) {
    if (child instanceof Y.XmlText) {
      if (rest <= child.length) return Y.createRelativePositionFromTypeIndex(child, rest, -1)
      last = child
    }
    rest -= child instanceof Y.XmlText ? child.length : 1
  }
  return Y.createRelativePositionFromTypeIndex(last ?? block, (last ?? block).length, -1)
}
