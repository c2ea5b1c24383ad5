import type { Command, CommandProps } from '@tiptap/core'
import type { Node } from '@tiptap/pm/model'
import { AllSelection, type Selection, TextSelection } from '@tiptap/pm/state'
import { CellSelection } from '@tiptap/pm/tables'
import { isListItem } from './listItemAround.ts'
import { holdsOnlyText } from './toggleSelectionCodeBlock.ts'

/**
 * Lets a command that turns lines into a block of this type and back do so in every selected cell of a table. By itself it
 * sees only the cell in which the selection ends.
 */
export const inEachCell =
  (type: string, toggle: Command): Command =>
  props => {
    const { tr } = props
    const { selection } = tr
    if (!(selection instanceof CellSelection)) return toggle(props)
    const { ranges, $anchorCell, $headCell } = selection
    const cells = ranges.map(({ $from, $to }) => {
      const blocks = $from.parent.children
      return { from: $from.pos, to: $to.pos, isDone: blocks.every(block => block.type.name === type) }
    })
    return toggleParts(props, cells, toggle, now =>
      CellSelection.create(tr.doc, now($anchorCell.pos), now($headCell.pos)),
    )
  }

/** The same, and tables, dividers and the like that are selected together with lines stay as they are. */
export const inEachRunOfLines = (type: string, toggle: Command): Command =>
  inEachCell(type, besideOtherBlocks(type, toggle))

const besideOtherBlocks =
  (type: string, toggle: Command): Command =>
  props => {
    const { tr } = props
    const { $from, $to, from, to, anchor, head } = tr.selection
    const range = $from.blockRange($to)
    if (!range || isListItem(range.parent.type.name) || isList(range.parent)) return toggle(props)
    const blocks = range.parent.children.slice(range.startIndex, range.endIndex)
    const isLine = (block: Node) => isList(block) || holdsOnlyText(block)
    if (blocks.every(isLine)) return toggle(props)

    const runs: Part[] = []
    let position = range.start
    for (const block of blocks) {
      const end = position + block.nodeSize
      const isDone = block.type.name === type
      const above = runs.at(-1)
      if (isLine(block) && above?.to === position) {
        above.to = end
        above.isDone &&= isDone
      } else if (isLine(block)) runs.push({ from: position, to: end, isDone })
      position = end
    }
    const selected = runs.map(run => ({ ...run, from: Math.max(run.from, from), to: Math.min(run.to, to) }))
    const isAll = tr.selection instanceof AllSelection
    return toggleParts(props, selected, toggle, now =>
      isAll
        ? new AllSelection(tr.doc)
        : TextSelection.between(tr.doc.resolve(now(anchor)), tr.doc.resolve(now(head))),
    )
  }

interface Part {
  from: number
  to: number
  /** It is such a block already. */
  isDone: boolean
}

/** Parts that are done already stay, unless all of them are. */
function toggleParts(
  { tr, chain }: CommandProps,
  parts: readonly Part[],
  toggle: Command,
  selectAgain: (now: (position: number) => number) => Selection,
): boolean {
  const isAllDone = parts.every(part => part.isDone)
  const earlier = tr.mapping.maps.length
  let isChanged = false
  // From the last one up: commands for lists fail behind what the same transaction has changed.
  for (const { from, to, isDone } of [...parts].sort((one, other) => other.from - one.from)) {
    if (isDone !== isAllDone) continue
    tr.setSelection(TextSelection.between(tr.doc.resolve(from), tr.doc.resolve(to)))
    isChanged = chain().command(toggle).run() || isChanged
  }
  const changes = tr.mapping.slice(earlier)
  tr.setSelection(selectAgain(position => changes.map(position)))
  return isChanged
}

function isList(block: Node): boolean {
  return block.type.isInGroup('list')
}
