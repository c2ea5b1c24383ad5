import { addStyles } from '../../../ui/styleRoot.ts'
import { DEFAULT_ROW_COUNT, t } from '../../core/index.ts'
import { SIZE } from '../tokens.ts'
import skeletonStyles from './GridSkeleton.css?inline'

addStyles(skeletonStyles, 'blocks')

const COLUMNS = 5
/** How much of its cell each bar fills, in turn. */
const BARS = [0.62, 0.4, 0.75, 0.5, 0.33, 0.68, 0.45]

interface GridSkeletonProps {
  columnWidths?: readonly number[]
  rows?: number
  loadedCount?: number
  headerless?: boolean
  label?: string
}

/** Stands where a table will be, in its size. */
export function GridSkeleton({
  columnWidths,
  rows = DEFAULT_ROW_COUNT,
  loadedCount,
  headerless = false,
  label,
}: GridSkeletonProps) {
  const widths = columnWidths ?? Array.from({ length: COLUMNS }, () => SIZE.colWidth)
  const loading = t('common.loading.label')
  const lines = Array.from({ length: rows + 1 }, (_, line) => line).slice(headerless ? 1 : 0)
  return (
    <div
      role="status"
      className="grid-skeleton"
      data-testid="grid-skeleton"
      data-fill={!columnWidths}
      aria-label={label ?? (loadedCount ? `${loading} ${loadedCount}...` : loading)}
    >
      {lines.map(line => (
        <div
          key={line}
          className="grid-skeleton-row"
          style={{ height: line ? SIZE.rowHeight : SIZE.headerHeight }}
        >
          {widths.map((width, column) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: the columns have no identity yet
            <div key={column} style={{ width }}>
              <span style={{ width: `${Math.round(BARS[(line + column) % BARS.length] * 100)}%` }} />
            </div>
          ))}
          <div className="grid-skeleton-rest" />
        </div>
      ))}
    </div>
  )
}
