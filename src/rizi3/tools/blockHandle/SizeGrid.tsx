import { type CSSProperties, useState } from 'react'
import { useTranslate } from '../../shell/i18n.ts'
import { useMenu } from '../../ui/menu/menuState.ts'
import { addStyles } from '../../ui/styleRoot.ts'
import gridStyles from './SizeGrid.css?inline'

addStyles(gridStyles)

interface SizeGridProps {
  rows: number
  columns: number
  /** The fewest columns that can be had. */
  leastColumns?: number
  onPick(rows: number, columns: number): void
}

/** Picks how many rows and columns something new has. */
export function SizeGrid({ rows: allRows, columns: allColumns, leastColumns = 1, onPick }: SizeGridProps) {
  const translate = useTranslate()
  const menu = useMenu()
  const [size, setSize] = useState([0, 0])
  const [rows, columns] = size
  return (
    <div className="memo-size-grid" style={{ '--columns': allColumns } as CSSProperties}>
      {Array.from({ length: allRows * allColumns }, (_, index) => {
        const row = Math.floor(index / allColumns) + 1
        const column = (index % allColumns) + 1
        const point = () => setSize([row, column])
        return (
          <button
            key={`${row}-${column}`}
            type="button"
            aria-label={
              allRows === 1
                ? translate('memo.columns.size.label', { columns: column })
                : translate('memo.table.size.label', { rows: row, columns: column })
            }
            disabled={column < leastColumns}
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
      <p>{!rows ? translate('memo.table.size.hint') : allRows === 1 ? columns : `${rows} × ${columns}`}</p>
    </div>
  )
}
