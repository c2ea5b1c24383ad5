import type { Editor } from '@tiptap/core'
import { Fragment, Slice } from '@tiptap/pm/model'
import { type LineOrientation, lineCount, resolveTable } from './resolveTable.ts'
import { cellSelectionFromCoords } from './selectCells.ts'

/** The lines from first to last, as they are copied. */
export function lineRangeSlice(
  editor: Editor,
  tablePos: number,
  orientation: LineOrientation,
  first: number,
  last: number,
): Slice | null {
  const table = resolveTable(editor, tablePos)
  if (!table || !(first >= 0 && first <= last && last < lineCount(table, orientation))) return null
  const { width, height } = table.map
  const ends =
    orientation === 'row'
      ? [
          { row: first, column: 0 },
          { row: last, column: width - 1 },
        ]
      : [
          { row: 0, column: first },
          { row: height - 1, column: last },
        ]
  return cellSelectionFromCoords(editor, table.pos, ends, 'transaction')?.selection.content() ?? null
}

/** Lines that need not be neighbours, side by side in one slice. */
export function linesSlice(
  editor: Editor,
  tablePos: number,
  orientation: LineOrientation,
  indices: readonly number[],
): Slice | null {
  const slices = runsOf(indices).map(([first, last]) =>
    lineRangeSlice(editor, tablePos, orientation, first, last),
  )
  if (!slices.length || !slices.every(slice => slice !== null)) return null
  const [first, ...others] = slices
  if (!others.length) return first
  const joined =
    orientation === 'row'
      ? slices.flatMap(({ content }) => content.content)
      : first.content.content.map((row, at) =>
          row.copy(
            Fragment.from(slices.flatMap(({ content }) => content.maybeChild(at)?.content.content ?? [])),
          ),
        )
  const isEven = slices.every(({ content }) => content.childCount === first.content.childCount)
  if (orientation === 'column' && !isEven) return null
  return new Slice(Fragment.from(joined), first.openStart, first.openEnd)
}

function runsOf(indices: readonly number[]): [first: number, last: number][] {
  const runs: [number, number][] = []
  for (const index of [...new Set(indices)].sort((one, other) => one - other)) {
    const run = runs.at(-1)
    if (run?.[1] === index - 1) run[1] = index
    else runs.push([index, index])
  }
  return runs
}
