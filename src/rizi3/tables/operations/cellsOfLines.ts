import { type LineOrientation, lineCount, slotsOfLine, type TableInfo } from './resolveTable.ts'

/** The cells of some lines, each once. A merged cell that reaches out of the lines is left out. */
export function cellsOfLines(
  table: TableInfo,
  orientation: LineOrientation,
  indices: number | readonly number[],
): number[] {
  const lines = [indices].flat().filter(index => index >= 0 && index < lineCount(table, orientation))
  const cells = new Set(lines.flatMap(index => slotsOfLine(table, { orientation, index })))
  return [...cells].filter(cell => {
    const { top, bottom, left, right } = table.map.findCell(cell)
    const [first, end] = orientation === 'row' ? [top, bottom] : [left, right]
    return Array.from({ length: end - first }, (_, at) => first + at).every(line => lines.includes(line))
  })
}
