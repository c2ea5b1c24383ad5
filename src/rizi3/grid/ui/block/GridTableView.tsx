import { type NodeViewProps, NodeViewWrapper } from '@tiptap/react'
import { lazy, Suspense } from 'react'
import { ErrorBoundary } from '../../../ui/ErrorBoundary.tsx'

const GridBlock = lazy(() => import('./GridBlock.tsx'))

/** A database in a memo. The table, its engine and its canvas load with the first one that is shown. */
export function GridTableView(props: NodeViewProps) {
  return (
    <NodeViewWrapper
      data-type="gridTable"
      className={`grid-block ${props.selected ? 'is-selected' : ''}`}
      onDragStart={(event: DragEvent) => {
        event.preventDefault()
        event.stopPropagation()
      }}
    >
      <ErrorBoundary>
        <Suspense fallback={<div className="grid-block-loading" aria-busy="true" />}>
          <GridBlock {...props} />
        </Suspense>
      </ErrorBoundary>
    </NodeViewWrapper>
  )
}
