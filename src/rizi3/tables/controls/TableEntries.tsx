import type { Editor } from '@tiptap/core'
import { MoveHorizontal, PanelLeft, PanelTop } from 'lucide-react'
import { asOneUndoStep } from '../../editing/yjs/asOneUndoStep.ts'
import { useTranslate } from '../../shell/i18n.ts'
import { Icon } from '../../ui/Icon.tsx'
import { MenuEntry } from '../../ui/menu/MenuEntry.tsx'
import { MenuItemCheck } from '../../ui/menu/MenuItemCheck.tsx'
import { evenTableColumns } from '../commands/evenTableColumns.ts'
import { toggleTableHeader } from '../commands/toggleHeader.ts'
import { hasHeaderLine, tableAt } from '../operations/resolveTable.ts'

const HEADERS = [
  { orientation: 'column', icon: PanelLeft, text: 'memo.table.actions.header.column' },
  { orientation: 'row', icon: PanelTop, text: 'memo.table.actions.header.row' },
] as const

/** What the menu of a block offers for a table. */
export function TableEntries({ editor, tablePos }: { editor: Editor; tablePos: number }) {
  const translate = useTranslate()
  const table = tableAt(editor.state.doc, tablePos)
  if (!table) return null
  return (
    <>
      {HEADERS.map(({ orientation, icon, text }) => (
        <MenuItemCheck
          key={orientation}
          checked={hasHeaderLine(table, orientation)}
          onClick={() => void asOneUndoStep(editor, () => toggleTableHeader(editor, tablePos, orientation))}
        >
          <Icon icon={icon} />
          {translate(text)}
        </MenuItemCheck>
      ))}
      <MenuEntry onClick={() => void asOneUndoStep(editor, () => evenTableColumns(editor, tablePos))}>
        <Icon icon={MoveHorizontal} />
        {translate('memo.table.even.columns')}
      </MenuEntry>
    </>
  )
}
