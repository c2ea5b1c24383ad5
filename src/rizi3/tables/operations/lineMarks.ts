import type { Editor } from '@tiptap/core'
import type { Mark, MarkType } from '@tiptap/pm/model'
import { cellsOfLines } from './cellsOfLines.ts'
import { type LineOrientation, type TableInfo, tableAt } from './resolveTable.ts'

interface MarkRange {
  from: number
  to: number
  marks: readonly Mark[]
}

type Lines = number | readonly number[]

const LINE_MARKS = ['bold', 'strike', 'italic', 'underline'] as const
export type LineMark = (typeof LINE_MARKS)[number]

/** The texts of the lines that can carry a mark. */
export function collectLineMarkRanges(
  editor: Editor,
  tablePos: number,
  orientation: LineOrientation,
  indices: Lines,
  type: MarkType,
): MarkRange[] {
  const table = tableAt(editor.state.doc, tablePos)
  const ranges: MarkRange[] = []
  for (const cell of table ? cellsOfLines(table, orientation, indices) : []) {
    table!.node.nodeAt(cell)!.descendants((node, offset, parent) => {
      const isExcluded = node.marks.some(mark => mark.type !== type && mark.type.excludes(type))
      if (!node.isText || isExcluded || !parent?.type.allowsMarkType(type)) return
      const from = table!.start + cell + 1 + offset
      ranges.push({ from, to: from + node.nodeSize, marks: node.marks })
    })
  }
  return ranges
}

export function getLineMarkStates(
  editor: Editor,
  tablePos: number,
  orientation: LineOrientation,
  indices: Lines,
): Record<LineMark, boolean> {
  const covers = (name: LineMark) => {
    const type = editor.schema.marks[name]
    const ranges = type ? collectLineMarkRanges(editor, tablePos, orientation, indices, type) : []
    return ranges.length > 0 && ranges.every(({ marks }) => type.isInSet(marks))
  }
  return {
    bold: covers('bold'),
    strike: covers('strike'),
    italic: covers('italic'),
    underline: covers('underline'),
  }
}

/** Takes the mark away when all text of the lines has it, and else puts it on all of it. */
export function toggleLineMark(
  editor: Editor,
  tablePos: number,
  orientation: LineOrientation,
  indices: Lines,
  name: LineMark,
): boolean {
  const type = editor.schema.marks[name]
  if (!editor.isEditable || !type) return false
  const ranges = collectLineMarkRanges(editor, tablePos, orientation, indices, type)
  const isOn = ranges.every(({ marks }) => type.isInSet(marks))
  const { tr } = editor.state
  for (const { from, to } of ranges) {
    if (isOn) tr.removeMark(from, to, type)
    else tr.addMark(from, to, type.create())
  }
  if (tr.docChanged) editor.view.dispatch(tr)
  return tr.docChanged
}

export type ColorMark = 'textStyle' | 'highlight'

/** The colour that all text of the lines has; null for none or several. */
export function getLineMarkColor(
  editor: Editor,
  tablePos: number,
  orientation: LineOrientation,
  indices: Lines,
  name: ColorMark,
): string | null {
  const type = editor.schema.marks[name]
  const ranges = type ? collectLineMarkRanges(editor, tablePos, orientation, indices, type) : []
  return commonValue(ranges.map(({ marks }) => type.isInSet(marks)?.attrs.color ?? null))
}

/** Colours all text of the lines. Null removes the colour and keeps what else the mark says. */
export function setLineMarkColor(
  editor: Editor,
  tablePos: number,
  orientation: LineOrientation,
  indices: Lines,
  name: ColorMark,
  color: string | null,
): boolean {
  const type = editor.schema.marks[name]
  if (!editor.isEditable || !type) return false
  const { tr } = editor.state
  for (const { from, to, marks } of collectLineMarkRanges(editor, tablePos, orientation, indices, type)) {
    const mark = type.isInSet(marks)
    if ((mark?.attrs.color ?? null) === color && (color || name === 'textStyle' || !mark)) continue
    const attributes = { ...mark?.attrs, color }
    if (Object.values(attributes).some(value => value !== null)) tr.addMark(from, to, type.create(attributes))
    else tr.removeMark(from, to, type)
  }
  if (tr.docChanged) editor.view.dispatch(tr)
  return tr.docChanged
}

export function getLineBackgroundColor(
  editor: Editor,
  tablePos: number,
  orientation: LineOrientation,
  indices: Lines,
): string | null {
  const table = tableAt(editor.state.doc, tablePos)
  return table ? commonBackground(table, cellsOfLines(table, orientation, indices)) : null
}

export function commonBackground({ node }: TableInfo, cells: readonly number[]): string | null {
  return commonValue(cells.map(cell => node.nodeAt(cell)!.attrs.backgroundColor ?? null))
}

function commonValue(values: readonly (string | null)[]): string | null {
  return new Set(values).size === 1 ? values[0] : null
}
