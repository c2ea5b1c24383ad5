import { type NodeViewProps, NodeViewWrapper } from '@tiptap/react'
import { type CSSProperties, type KeyboardEvent, Suspense } from 'react'
import { focusBehindBlock } from '../../../editing/focus/focusBehindBlock.ts'
import { useTranslate } from '../../../shell/i18n.ts'
import { ErrorBoundary } from '../../../ui/ErrorBoundary.tsx'
import { onDemand } from '../../../ui/onDemand.ts'

const GridBlock = onDemand(() => import('./GridBlock.tsx'))

/** How many rows a new table has. */
const FIRST_ROWS = 3
/** More rows than this scroll inside the table. */
const MOST_ROWS = 20

/** A database in a memo. The table, its engine and its canvas load with the first one that is shown. */
export function GridTableView(props: NodeViewProps) {
  const translate = useTranslate()
  const rows = Math.min(props.node.attrs.rowCount || FIRST_ROWS, MOST_ROWS)
  return (
    <NodeViewWrapper
      data-type="gridTable"
      className={`grid-block ${props.selected ? 'is-selected' : ''}`}
      style={{ '--grid-rows': rows } as CSSProperties}
      // A click beside its cells, or before they are there, takes the focus from the memo: with the block selected in the
      // editor, Backspace would delete the database.
      tabIndex={-1}
      onKeyDown={(event: KeyboardEvent) => {
        const isOwn = event.currentTarget.contains(event.target as Element)
        if (isOwn && event.key === 'Escape' && !event.nativeEvent.defaultPrevented)
          focusBehindBlock(props.editor, props.node.attrs.id)
      }}
      onDragStart={(event: DragEvent) => {
        event.preventDefault()
        event.stopPropagation()
      }}
    >
      <ErrorBoundary>
        <Suspense
          fallback={
            <div className="grid-block-loading" aria-busy="true">
              {!navigator.onLine && translate('memo.database.load.offline')}
            </div>
          }
        >
          <GridBlock {...props} />
        </Suspense>
      </ErrorBoundary>
    </NodeViewWrapper>
  )
}
