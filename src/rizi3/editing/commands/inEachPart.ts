import type { Command, CommandProps, Range } from '@tiptap/core'
import type { Node } from '@tiptap/pm/model'
import { type Selection, TextSelection } from '@tiptap/pm/state'
import { CellSelection } from '@tiptap/pm/tables'
import type { Mapping } from '@tiptap/pm/transform'
import { isListItem } from './listItemAround.ts'
import { holdsOnlyText } from './toggleCodeBlock.ts'

/**
 * Lets a command that turns blocks into a block of this type and back do so in every selected cell and column, for each
 * run of blocks that it can take. By itself it sees only the cell in which the selection ends, and it would put columns
 * into a quote. Whatever else is selected stays as it is.
 */
export const inEachRun =
  (type: string, toggle: Command, isTaken: (block: Node) => boolean): Command =>
  props => {
    const runs = selectedRuns(props.tr.selection, type, isTaken)
    return runs ? toggleParts(props, runs, inEachRun(type, toggle, isTaken)) : toggle(props)
  }

/** The same for lines and lists: tables, dividers and the like that are selected together with them stay as they are. */
export const inEachRunOfLines = (type: string, toggle: Command): Command =>
  inEachRun(type, toggle, block => isList(block) || holdsOnlyText(block))

interface Part extends Range {
  /** It is such a block already. */
  isDone: boolean
}

/** Null where the command can take all that is selected at once. */
function selectedRuns(
  selection: Selection,
  type: string,
  isTaken: (block: Node) => boolean,
): readonly Part[] | null {
  const isDone = (parent: Node) => parent.children.every(block => block.type.name === type)
  if (selection instanceof CellSelection)
    return selection.ranges.map(({ $from, $to }) => ({
      from: $from.pos,
      to: $to.pos,
      isDone: isDone($from.parent),
    }))
  const { $from, $to, from, to } = selection
  const range = $from.blockRange($to)
  if (!range || isListItem(range.parent.type.name) || isList(range.parent)) return null
  // On a phone, the handles select text from one cell into another without selecting the cells.
  const isAcross = isMadeOfParts(range.parent)
  const blocks = range.parent.children.slice(range.startIndex, range.endIndex)
  if (!isAcross && blocks.every(isTaken)) return null

  const runs: Part[] = []
  const addParts = (container: Node, position: number) =>
    container.forEach((part, offset) => {
      const start = position + offset
      const end = start + part.nodeSize
      if (end <= from || start >= to) return
      if (part.type.spec.tableRole === 'row') addParts(part, start + 1)
      else if (part.type.name !== 'columnTool')
        runs.push({ from: Math.max(from, start + 1), to: Math.min(to, end - 1), isDone: isDone(part) })
    })
  if (isAcross) addParts(range.parent, $from.start(range.depth))
  let position = range.start
  for (const block of isAcross ? [] : blocks) {
    const end = position + block.nodeSize
    const above = runs.at(-1)
    if (!isTaken(block)) {
      if (block.type.name === 'columns') addParts(block, position + 1)
    } else if (above?.to === position) {
      above.to = end
      above.isDone &&= block.type.name === type
    } else runs.push({ from: position, to: end, isDone: block.type.name === type })
    position = end
  }
  return runs.map(run => ({ ...run, from: Math.max(run.from, from), to: Math.min(run.to, to) }))
}

/** Whether text in several children of a node lies in several cells or columns. */
export function isMadeOfParts({ type }: Node): boolean {
  return type.name === 'columns' || ['table', 'row'].includes(type.spec.tableRole)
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
