import type { Editor } from '@tiptap/core'
import {
  ArrowDown,
  ArrowDownToLine,
  ArrowLeft,
  ArrowLeftToLine,
  ArrowRight,
  ArrowRightToLine,
  ArrowUp,
  ArrowUpToLine,
  type LucideIcon,
  PanelLeft,
  PanelTop,
  Trash2,
} from 'lucide-react'
import { Fragment } from 'react'
import { type TextKey, useTranslate } from '../../shell/i18n.ts'
import { Separator } from '../../ui/controls/Separator.tsx'
import { Icon } from '../../ui/Icon.tsx'
import { MenuEntry } from '../../ui/menu/MenuEntry.tsx'
import { MenuItemCheck } from '../../ui/menu/MenuItemCheck.tsx'
import { executeTableAction } from '../hostMenu/executeTableAction.ts'
import { getTableActionState, type TableCommand } from '../hostMenu/tableActionState.ts'
import type { LineOrientation } from '../operations/resolveTable.ts'
import { showLinesAs, type TableLineSelection } from '../selection/lineSelection.ts'

type Entry = readonly [command: TableCommand, icon: LucideIcon, text: TextKey]

/** The groups of the menu. */
const ENTRIES: Record<LineOrientation, readonly (readonly Entry[])[]> = {
  row: [
    [['toggleHeaderRow', PanelTop, 'memo.table.actions.header.row']],
    [
      ['moveRowUp', ArrowUp, 'memo.table.actions.move.up'],
      ['moveRowDown', ArrowDown, 'memo.table.actions.move.down'],
    ],
    [
      ['addRowAbove', ArrowUpToLine, 'memo.table.actions.insert.row.above'],
      ['addRowBelow', ArrowDownToLine, 'memo.table.actions.insert.row.below'],
    ],
    [['deleteRow', Trash2, 'memo.table.actions.delete.row']],
  ],
  column: [
    [['toggleHeaderColumn', PanelLeft, 'memo.table.actions.header.column']],
    [
      ['moveColumnLeft', ArrowLeft, 'memo.table.actions.move.left'],
      ['moveColumnRight', ArrowRight, 'memo.table.actions.move.right'],
    ],
    [
      ['addColumnLeft', ArrowLeftToLine, 'memo.table.actions.insert.column.left'],
      ['addColumnRight', ArrowRightToLine, 'memo.table.actions.insert.column.right'],
    ],
    [['deleteColumn', Trash2, 'memo.table.actions.delete.column']],
  ],
}

/** What can be done to a selected row or column, as a list for fingers. The native app draws its own. */
export function TableLineActionList({ editor, lines }: { editor: Editor; lines: TableLineSelection }) {
  const translate = useTranslate()
  const { tablePos, orientation } = lines
  const [index] = lines.indices
  const place = orientation === 'row' ? { rowIndex: index } : { colIndex: index }
  const state = getTableActionState(editor, { tablePos, ...place })
  if (!state) return null
  const { show, active, rowAnchor, colAnchor } = state
  const isHeader = orientation === 'row' ? active.headerRow : active.headerColumn
  const groups = ENTRIES[orientation].map(entries => entries.filter(([command]) => show[command]))
  return groups
    .filter(entries => entries.length)
    .map((entries, at) => (
      <Fragment key={entries[0][0]}>
        {at > 0 && <Separator orientation="horizontal" />}
        {entries.map(([command, icon, text]) => {
          const run = () => void executeTableAction(editor, { command, rowAnchor, colAnchor })
          const content = (
            <>
              <Icon icon={icon} />
              {translate(text)}
            </>
          )
          if (command.startsWith('toggle'))
            return (
              <MenuItemCheck key={command} checked={isHeader} onClick={run}>
                {content}
              </MenuItemCheck>
            )
          const isDeletion = command.startsWith('delete')
          return (
            <MenuEntry
              key={command}
              className={isDeletion ? 'is-destructive' : undefined}
              onPointerEnter={isDeletion ? () => showLinesAs(editor, 'deleting') : undefined}
              onPointerLeave={isDeletion ? () => showLinesAs(editor, 'selected') : undefined}
              onClick={run}
            >
              {content}
            </MenuEntry>
          )
        })}
      </Fragment>
    ))
}
