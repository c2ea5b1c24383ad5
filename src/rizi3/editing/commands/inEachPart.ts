import type { Command, CommandProps, Range } from '@tiptap/core'
import type { Node } from '@tiptap/pm/model'
import { type Selection, TextSelection } from '@tiptap/pm/state'
import { CellSelection } from '@tiptap/pm/tables'
import type { Mapping } from '@tiptap/pm/transform'
import { isListItem } from './listItemAround.ts'
import { holdsOnlyText } from './toggleSelectionCodeBlock.ts'

/**
 * Lets a command that turns lines into a block of this type and back do so in every selected cell of a table. By itself it
 * sees only the cell in which the selection ends.
 */
export const inEachCell =
  (type: string, toggle: Command): Command =>
  props => {
    const { selection } = props.tr
    const cells = selectedCells(selection).map(({ cell, from, to }) => {
      return { from, to, isDone: cell.children.every(block => block.type.name === type) }
    })
    return cells.length ? toggleParts(props, cells, inEachCell(type, toggle)) : toggle(props)
  }

/** On a phone, the handles select text from one cell into another without selecting the cells. */
function selectedCells(selection: Selection): (Range & { cell: Node })[] {
  if (selection instanceof CellSelection)
    return selection.ranges.map(({ $from, $to }) => ({ cell: $from.parent, from: $from.pos, to: $to.pos }))
  const { $from, $to, from, to } = selection
  const range = $from.blockRange($to)
  if (!range || !['table', 'row'].includes(range.parent.type.spec.tableRole)) return []
  const cells: ReturnType<typeof selectedCells> = []
  $from.doc.nodesBetween(from, to, (cell, position) => {
    if (position < range.start || cell.type.spec.tableRole === 'row') return true
    cells.push({ cell, from: Math.max(from, position + 1), to: Math.min(to, position + cell.nodeSize - 1) })
    return false
  })
  return cells
}

/** The same, and tables, dividers and the like that are selected together with lines stay as they are. */
export const inEachRunOfLines = (type: string, toggle: Command): Command =>
  inEachCell(type, besideOtherBlocks(type, toggle))

const besideOtherBlocks =
  (type: string, toggle: Command): Command =>
  props => {
    const { tr } = props
    const { $from, $to, from, to } = tr.selection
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
    return toggleParts(props, selected, toggle)
  }

interface Part {
  from: number
  to: number
  /** It is such a block already. */
  isDone: boolean
}

/** Parts that are done already stay, unless all of them are. */
function toggleParts({ tr, chain }: CommandProps, parts: readonly Part[], toggle: Command): boolean {
  const isAllDone = parts.every(part => part.isDone)
  const { selection } = tr
  const earlier = tr.mapping.maps.length
  let isChanged = false
  // From the last one up: commands for lists fail behind what the same transaction has changed.
  for (const { from, to, isDone } of [...parts].sort((one, other) => other.from - one.from)) {
    if (isDone !== isAllDone) continue
    tr.setSelection(TextSelection.between(tr.doc.resolve(from), tr.doc.resolve(to)))
    isChanged = chain().command(toggle).run() || isChanged
  }
  tr.setSelection(selectAgain(selection, tr.doc, tr.mapping.slice(earlier)))
  return isChanged
}

function selectAgain(selection: Selection, doc: Node, changes: Mapping): Selection {
  if (!(selection instanceof TextSelection)) return selection.map(doc, changes)
  // Outwards: a block that was replaced stays selected.
  const now = (edge: number) => doc.resolve(changes.map(edge, edge === selection.from ? -1 : 1))
  return TextSelection.between(now(selection.anchor), now(selection.head))
}

function isList(block: Node): boolean {
  return block.type.isInGroup('list')
}
