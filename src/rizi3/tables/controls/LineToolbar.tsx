import type { Editor } from '@tiptap/core'
import { useEditorState } from '@tiptap/react'
import {
  Baseline,
  Bold,
  Italic,
  PaintBucket,
  PanelLeft,
  PanelTop,
  Strikethrough,
  TableCellsMerge,
  TableCellsSplit,
  Trash2,
  Underline,
} from 'lucide-react'
import { useMemo } from 'react'
import { followEditor } from '../../editing/view/editorAnchor.ts'
import { asOneUndoStep } from '../../editing/yjs/asOneUndoStep.ts'
import { useTranslate } from '../../shell/i18n.ts'
import { IconButton } from '../../ui/controls/IconButton.tsx'
import { Separator } from '../../ui/controls/Separator.tsx'
import { Toolbar } from '../../ui/controls/Toolbar.tsx'
import { ToolbarMenu } from '../../ui/menu/ToolbarMenu.tsx'
import { FloatingBox } from '../../ui/overlays/FloatingBox.tsx'
import { CellBackgroundSwatches } from '../colors/CellBackgroundSwatches.tsx'
import { TextColorHighlightPanel } from '../colors/TextColorHighlightPanel.tsx'
import { mergeCellsOfLine, mergeStateOfLine } from '../commands/mergeLine.ts'
import { toggleTableHeader } from '../commands/toggleHeader.ts'
import { setCellAttrOnLines } from '../operations/cellAttrs.ts'
import { deleteLines } from '../operations/deleteLines.ts'
import {
  type ColorMark,
  getLineBackgroundColor,
  getLineMarkColor,
  getLineMarkStates,
  setLineMarkColor,
  toggleLineMark,
} from '../operations/lineMarks.ts'
import { hasHeaderLine, tableAt } from '../operations/resolveTable.ts'
import { unmergeCellsInLine } from '../operations/unmergeCellsInLine.ts'
import { showLinesAs, type TableLineSelection, unselectLines } from '../selection/lineSelection.ts'
import { HANDLE_SIZE, type TableLayout } from './tableLayout.ts'

interface LineToolbarProps {
  editor: Editor
  frame: HTMLElement
  layout: TableLayout
  lines: TableLineSelection
}

const MARKS = [
  { name: 'bold', icon: Bold, text: 'chat.theme.bold' },
  { name: 'strike', icon: Strikethrough, text: 'editor.strikethrough.label' },
  { name: 'italic', icon: Italic, text: 'editor.italic.label' },
  { name: 'underline', icon: Underline, text: 'editor.underline.label' },
] as const

/** What can be done to the selected rows or columns. */
export function LineToolbar({ editor, frame, layout, lines }: LineToolbarProps) {
  const translate = useTranslate()
  // The state of its buttons follows the cells.
  useEditorState({ editor, selector: ({ transactionNumber }) => transactionNumber })
  const anchor = useMemo(() => anchorOfLines(frame, layout, lines), [frame, layout, lines])
  const subscribe = useMemo(() => followEditor(editor), [editor])
  const { tablePos, orientation, indices } = lines
  const table = tableAt(editor.state.doc, tablePos)
  const isRow = orientation === 'row'
  const spans = indices.map(index => (isRow ? layout.rows : layout.columns)[index])
  // Nobody should delete rows that a pinned header covers.
  if (!table || !spans.every(Boolean) || !spans.some(({ size }) => size)) return null

  const [index] = indices
  const isAlone = indices.length === 1
  const { canMerge, canSplit } = mergeStateOfLine(table, orientation, index)
  const marks = getLineMarkStates(editor, tablePos, orientation, indices)
  const act = (run: () => void) => () => void asOneUndoStep(editor, run)
  const colorText = (mark: ColorMark) => (color: string | null) =>
    void asOneUndoStep(editor, () => setLineMarkColor(editor, tablePos, orientation, indices, mark, color))
  return (
    <FloatingBox
      anchor={anchor}
      subscribe={subscribe}
      placement={isRow ? 'top-start' : 'top'}
      gutter={8}
      data-table-line-toolbar=""
    >
      <Toolbar
        aria-label={translate(isRow ? 'memo.table.row.label' : 'memo.table.column.label', {
          number: index + 1,
        })}
      >
        {isAlone && index === 0 && (
          <IconButton
            icon={isRow ? PanelTop : PanelLeft}
            label={translate(isRow ? 'memo.table.actions.header.row' : 'memo.table.actions.header.column')}
            {...toggle(hasHeaderLine(table, orientation))}
            onClick={act(() => toggleTableHeader(editor, tablePos, orientation))}
          />
        )}
        <IconButton
          icon={canSplit ? TableCellsSplit : TableCellsMerge}
          label={translate(canSplit ? 'memo.table.split.cells' : 'memo.table.merge.cells')}
          {...toggle(canSplit)}
          disabled={!isAlone || !(canMerge || canSplit)}
          onClick={act(() =>
            canSplit
              ? unmergeCellsInLine(editor, tablePos, orientation, index)
              : mergeCellsOfLine(editor, tablePos, orientation, index),
          )}
        />
        <Separator decorative />
        <ToolbarMenu
          icon={PaintBucket}
          label={translate('memo.menu.color.backgroud.color')}
          className="memo-colors-menu"
          placement="top-start"
        >
          <CellBackgroundSwatches
            currentColor={getLineBackgroundColor(editor, tablePos, orientation, indices)}
            onPick={color =>
              void asOneUndoStep(editor, () =>
                setCellAttrOnLines(
                  editor,
                  tablePos,
                  isRow ? indices : undefined,
                  isRow ? undefined : indices,
                  'backgroundColor',
                  color,
                ),
              )
            }
          />
        </ToolbarMenu>
        <Separator decorative />
        {MARKS.map(({ name, icon, text }) => (
          <IconButton
            key={name}
            icon={icon}
            label={translate(text)}
            {...toggle(marks[name])}
            onClick={act(() => toggleLineMark(editor, tablePos, orientation, indices, name))}
          />
        ))}
        <ToolbarMenu
          icon={Baseline}
          label={translate('memo.editor.text.color.title')}
          className="memo-colors-menu"
          placement="top-start"
          closesOnLeave
        >
          <TextColorHighlightPanel
            editor={editor}
            rememberColorUsage={false}
            selectedTextColor={getLineMarkColor(editor, tablePos, orientation, indices, 'textStyle')}
            selectedHighlightColor={getLineMarkColor(editor, tablePos, orientation, indices, 'highlight')}
            onTextColorPick={colorText('textStyle')}
            onHighlightPick={colorText('highlight')}
          />
        </ToolbarMenu>
        <Separator decorative />
        <IconButton
          icon={Trash2}
          className="is-destructive"
          label={translate(isRow ? 'memo.table.actions.delete.row' : 'memo.table.actions.delete.column')}
          onPointerEnter={() => showLinesAs(editor, 'deleting')}
          onPointerLeave={() => showLinesAs(editor, 'selected')}
          onClick={act(() => {
            deleteLines(editor, tablePos, orientation, indices)
            unselectLines(editor)
          })}
        />
      </Toolbar>
    </FloatingBox>
  )
}

function toggle(isOn: boolean) {
  return { 'aria-pressed': isOn, 'data-active-state': isOn ? ('on' as const) : ('off' as const) }
}

/**
 * Where the tools of the selected lines stand: above the handles of columns, also for the first row, and else above the cells of
 * rows, where they leave the handle of the row above to the pointer.
 */
export function anchorOfLines(
  frame: HTMLElement,
  layout: TableLayout,
  { orientation, indices }: TableLineSelection,
) {
  return {
    contextElement: frame,
    getBoundingClientRect() {
      const { left, top } = frame.getBoundingClientRect()
      const spans = orientation === 'row' ? layout.rows : layout.columns
      const first = spans[Math.min(...indices)]
      const last = spans[Math.max(...indices)]
      if (!first || !last) return new DOMRect(left, top)
      const end = last.start + last.size
      if (orientation === 'column')
        return new DOMRect(left + first.start, top - HANDLE_SIZE, end - first.start, HANDLE_SIZE)
      const start = first === spans[0] ? first.start - HANDLE_SIZE : first.start
      return new DOMRect(left + layout.visible.start, top + start, layout.visible.size, end - start)
    },
  }
}
