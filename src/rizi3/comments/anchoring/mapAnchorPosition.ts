import type { Node } from '@tiptap/pm/model'
import type { Transaction } from '@tiptap/pm/state'
import { ReplaceStep } from '@tiptap/pm/transform'

/**
 * Where a comment's edge is after this person's edit. Text typed at it in the same line comes before it; a new line or
 * block comes after.
 */
export function mapAnchorPosition(transaction: Transaction, position: number, keepLeft = false): number {
  const { mapping, doc } = transaction
  const left = mapping.map(position, -1)
  if (keepLeft) return left
  const beforeNewLine = stayBeforeNewLine(transaction, position)
  if (beforeNewLine !== null) return beforeNewLine

  const right = mapping.map(position, 1)
  const isSameLine = doc.resolve(left).sameParent(doc.resolve(right))
  return isSameLine && !holdsBreak(doc, left, right) ? right : left
}

/** An edge right behind a line stays there when Enter makes another line between the two. */
function stayBeforeNewLine({ steps, before, doc }: Transaction, position: number): number | null {
  const [step] = steps
  if (doc.childCount <= before.childCount || steps.length !== 1 || !(step instanceof ReplaceStep)) return null
  const { from, to, structure } = step as ReplaceStep & { structure: boolean }
  if (!structure || from !== to || from >= position) return null

  const $split = before.resolve(from)
  if ($split.depth === 1 && $split.parent.isTextblock && from === $split.end()) {
    let edge = $split.after()
    for (let line = $split.index(0) + 1; edge < position && isBlankLine(before.maybeChild(line)); line++) {
      edge += before.child(line).nodeSize
    }
    if (edge === position) return from + 1
  }
  const isAtEnd = position === before.content.size && from === position - 2
  return isAtEnd && isBlankLine(before.lastChild) ? doc.content.size - doc.lastChild!.nodeSize : null
}

function isBlankLine(block: Node | null): boolean {
  if (!block?.isTextblock) return false
  return !block.content.size || (block.childCount === 1 && block.firstChild!.type.name === 'hardBreak')
}

function holdsBreak(doc: Node, from: number, to: number): boolean {
  let holds = false
  doc.nodesBetween(from, to, node => {
    holds ||= node.type.name === 'hardBreak'
  })
  return holds
}
