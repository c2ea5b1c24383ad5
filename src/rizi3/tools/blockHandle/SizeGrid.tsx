import { useState } from 'react'
import { useTranslate } from '../../shell/i18n.ts'
import { useMenu } from '../../ui/menu/menuState.ts'
import { addStyles } from '../../ui/styleRoot.ts'
import gridStyles from './SizeGrid.css?inline'

addStyles(gridStyles)

const ROWS = 6
const COLUMNS = 8

/** Picks how many rows and columns a new table has. */
export function SizeGrid({ onPick }: { onPick(rows: number, columns: number): void }) {
  const translate = useTranslate()
  const menu = useMenu()
  const [size, setSize] = useState([0, 0])
  const [rows, columns] = size
  return (
    <div className="memo-size-grid">
      {Array.from({ length: ROWS * COLUMNS }, (_, index) => {
        const row = Math.floor(index / COLUMNS) + 1
        const column = (index % COLUMNS) + 1
        const point = () => setSize([row, column])
        return (
          <button
            key={`${row}-${column}`}
            type="button"
            aria-label={translate('memo.table.size.label', { rows: row, columns: column })}
            data-active={row <= rows && column <= columns}
            onMouseEnter={point}
            onFocus={point}
            onClick={() => {
              onPick(row, column)
              menu.closeAll()
            }}
          />
        )
      })}
      <p>{rows ? `${rows} × ${columns}` : translate('memo.table.size.hint')}</p>
    </div>
  )
}
