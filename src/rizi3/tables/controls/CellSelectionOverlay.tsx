import type { Editor } from '@tiptap/core'
import { CellSelection, cellAround, inSameTable, TableMap } from '@tiptap/pm/tables'
import { useEditorState } from '@tiptap/react'
import { Grip } from 'lucide-react'
import { type PointerEvent, useMemo } from 'react'
import { createPortal } from 'react-dom'
import { ActionEntry } from '../../editing/actionMenu/ActionEntry.tsx'
import { canRunAction } from '../../editing/actions.ts'
import { followEditor } from '../../editing/view/editorAnchor.ts'
import { findBlock } from '../../editing/yjs/relativePositions.ts'
import { useTranslate } from '../../shell/i18n.ts'
import { IconButton } from '../../ui/controls/IconButton.tsx'
import { Menu } from '../../ui/menu/Menu.tsx'
import { MenuContent } from '../../ui/menu/MenuContent.tsx'
import { FloatingBox } from '../../ui/overlays/FloatingBox.tsx'
import { addStyles } from '../../ui/styleRoot.ts'
import { selectedCells } from '../operations/resolveTable.ts'
import controlStyles from './tableControls.css?inline'
import { useTableLayout } from './tableLayout.ts'

addStyles(controlStyles)

const CORNERS = ['tl', 'tr', 'bl', 'br'] as const
type Corner = (typeof CORNERS)[number]

/** One frame around all selected cells, with corners to drag and the menu of the cells. */
export default function CellSelectionOverlay({ editor, frame }: { editor: Editor; frame: HTMLElement }) {
  const layout = useTableLayout(editor, frame)
  const selection = useEditorState({ editor, selector: () => editor.state.selection })
  const container = frame.querySelector('.table-controls')
  if (!layout || !container || !(selection instanceof CellSelection)) return null
  const { top, bottom, left, right } = selectedCells(selection)
  const [firstRow, lastRow] = [layout.rows[top], layout.rows[bottom - 1]]
  const [firstColumn, lastColumn] = [layout.columns[left], layout.columns[right - 1]]
  if (!firstRow || !lastRow || !firstColumn || !lastColumn) return null
  const { visible } = layout
  const start = Math.max(firstColumn.start, visible.start)
  const end = Math.min(lastColumn.start + lastColumn.size, visible.start + visible.size)
  const height = lastRow.start + lastRow.size - firstRow.start
  if (end <= start || height <= 0) return null
  const actions = (['mergeCells', 'splitCell'] as const).filter(name => canRunAction(editor, name))

  const selectionBox = (
    <div
      className="richkit-cell-selection"
      style={{ left: start, width: end - start, top: firstRow.start, height }}
    >
      {CORNERS.map(corner => (
        <div
          key={corner}
          className={`richkit-cell-corner ${corner}`}
          onPointerDown={event => dragCorner(editor, event, corner)}
        />
      ))}
    </div>
  )
  return (
    <>
      {createPortal(selectionBox, container)}
      {actions.length > 0 && <CellMenu editor={editor} frame={frame} actions={actions} />}
    </>
  )
}

interface CellMenuProps {
  editor: Editor
  frame: HTMLElement
  actions: readonly ('mergeCells' | 'splitCell')[]
}

/** On the border, where it covers no text. Stands outside of the editor: a focus inside of it would become its selection. */
function CellMenu({ editor, frame, actions }: CellMenuProps) {
  const translate = useTranslate()
  const anchor = useMemo(
    () => ({
      contextElement: frame,
      getBoundingClientRect: () =>
        (frame.querySelector('.richkit-cell-selection') ?? frame).getBoundingClientRect(),
    }),
    [frame],
  )
  const subscribe = useMemo(() => followEditor(editor), [editor])
  return (
    <FloatingBox anchor={anchor} subscribe={subscribe} placement="right" gutter={-11}>
      <Menu
        trigger={
          <IconButton
            icon={Grip}
            label={translate('memo.table.cells.option')}
            className="richkit-cell-menu"
          />
        }
      >
        <MenuContent>
          {actions.map(name => (
            <ActionEntry key={name} editor={editor} name={name} />
          ))}
        </MenuContent>
      </Menu>
    </FloatingBox>
  )
}

/** Selects the cells between the opposite corner and the pointer. */
function dragCorner({ view }: Editor, event: PointerEvent, corner: Corner) {
  const { selection } = view.state
  if (!(selection instanceof CellSelection)) return
  event.preventDefault()
  const handle = event.currentTarget as HTMLElement
  const { top, bottom, left, right } = selectedCells(selection)
  const table = selection.$anchorCell.node(-1)
  const { map, width } = TableMap.get(table)
  const row = corner.startsWith('t') ? bottom - 1 : top
  const column = corner.endsWith('l') ? right - 1 : left
  // Others may write above the table meanwhile.
  const anchorId: string = table.nodeAt(map[row * width + column])!.attrs.id
  const listening = new AbortController()
  handle.setPointerCapture(event.pointerId)

  function move({ clientX, clientY }: globalThis.PointerEvent) {
    const { doc, tr } = view.state
    const anchor = findBlock(doc, anchorId)
    const found = view.posAtCoords({ left: clientX, top: clientY })
    const $head = found && cellAround(doc.resolve(found.pos))
    if (!anchor || !$head) return
    const $anchor = doc.resolve(anchor.position)
    if (!inSameTable($anchor, $head)) return
    const next = new CellSelection($anchor, $head)
    if (!next.eq(view.state.selection)) view.dispatch(tr.setSelection(next))
  }
  handle.addEventListener('pointermove', move, { signal: listening.signal })
  handle.addEventListener('lostpointercapture', () => listening.abort(), { once: true })
}
