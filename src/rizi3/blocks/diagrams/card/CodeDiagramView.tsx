import { NodeViewWrapper, type ReactNodeViewProps } from '@tiptap/react'
import { lazy, Suspense, useRef } from 'react'
import { ErrorBoundary } from '../../../ui/ErrorBoundary.tsx'

const CodeDiagramNodeView = lazy(() => import('./CodeDiagramNodeView.tsx'))

/** A diagram's place in a memo. What shows it loads with the first one. */
export function CodeDiagramView({ editor, node, getPos }: ReactNodeViewProps) {
  const root = useRef<HTMLElement>(null)
  return (
    <NodeViewWrapper ref={root} className="diagram-block" data-block-toolbar="codeDiagram">
      <ErrorBoundary>
        <Suspense fallback={<div className="diagram-card is-loading" aria-busy="true" />}>
          <CodeDiagramNodeView editor={editor} node={node} getPos={getPos} root={root} />
        </Suspense>
      </ErrorBoundary>
    </NodeViewWrapper>
  )
}
