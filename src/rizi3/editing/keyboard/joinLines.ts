import type { CommandProps, Editor } from '@tiptap/core'
import type { ResolvedPos } from '@tiptap/pm/model'
import { TextSelection } from '@tiptap/pm/state'
import { listItemAround } from '../commands/listItemAround.ts'

/** Backspace at the start of a line below a list: it joins the last line of the list. */
export function joinListAbove(editor: Editor): boolean {
  const { state } = editor
  const { empty, $from } = state.selection
  if (!empty || $from.parentOffset > 0 || $from.depth === 0) return false
  if (!state.doc.resolve($from.before()).nodeBefore?.type.isInGroup('list')) return false
  return editor.chain().joinTextblockBackward().command(joinListBelow).run()
}

/**
 * Delete at the end of a textblock: joins the next one at once, whatever lists and quotes are around them. ProseMirror's
 * own commands would first lift it out of these, or select a whole list. They do join siblings and empty textblocks.
 */
export function joinLineBelow(editor: Editor): boolean {
  const { state } = editor
  const { empty, $from } = state.selection
  const { isTextblock, content } = $from.parent
  if (!empty || !isTextblock || $from.parentOffset < content.size) return false
  // Tiptap would delete the line, and the caret would go on in the next cell or column.
  if (!content.size && !whatFollows($from)) return true
  const isAlone = $from.node(-1).childCount === 1
  if (!content.size && !isAlone && !listItemAround($from)) return editor.commands.command(joinListsAround)
  if (state.doc.resolve($from.after()).nodeAfter?.isTextblock) return false
  return (
    editor.chain().command(joinItemAboveOthers).run() ||
    editor.chain().joinTextblockForward().command(joinListBelow).run() ||
    // Above a card, an empty quote or item goes. Tiptap would keep it and select the card.
    (isAlone && editor.commands.liftEmptyBlock())
  )
}

/** Without the empty line that parts them, two lists of a kind are one. */
function joinListsAround({ tr }: CommandProps): boolean {
  const { $from } = tr.selection
  const [start, end] = [$from.before(), $from.after()]
  const above = tr.doc.resolve(start).nodeBefore?.type
  if (!above?.isInGroup('list') || above !== tr.doc.nodeAt(end)?.type) return false
  tr.delete(start, end).join(start)
  return true
}

/** When the next line has items of its own below it, these take its place in the list. */
function joinItemAboveOthers({ tr }: CommandProps): boolean {
  const { $from } = tr.selection
  const $below = whatFollows($from)
  const list = $below?.nodeAfter
  const item = list?.type.isInGroup('list') ? list.firstChild : null
  if (!$below || item?.childCount !== 2 || item.child(1).firstChild?.type !== item.type) return false
  const start = $below.pos + 1
  tr.replaceWith(start, start + item.nodeSize, item.child(1).content)
  tr.insert($from.pos, item.child(0).content)
  tr.setSelection(TextSelection.create(tr.doc, $from.pos)).scrollIntoView()
  return true
}

/** The place below a line and all blocks that end with it. A table cell is never left. */
export function whatFollows($line: ResolvedPos): ResolvedPos | null {
  for (let depth = $line.depth; depth > 0 && !$line.node(depth).type.spec.isolating; depth--) {
    const $end = $line.doc.resolve($line.after(depth))
    if ($end.nodeAfter) return $end
  }
  return null
}

/** Lists that nothing parts any longer are one: their numbers go on. */
function joinListBelow({ tr }: CommandProps): boolean {
  const { $from } = tr.selection
  for (let depth = $from.depth - 1; depth > 0; depth--) {
    const { type } = $from.node(depth)
    const end = $from.after(depth)
    if (!type.isInGroup('list') || tr.doc.resolve(end).nodeAfter?.type !== type) continue
    tr.join(end)
    break
  }
  return true
}
