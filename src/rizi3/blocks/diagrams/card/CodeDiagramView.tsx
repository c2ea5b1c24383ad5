import { NodeViewWrapper, type ReactNodeViewProps } from '@tiptap/react'
import { Suspense, useEffect, useRef, useState } from 'react'
import { Platform } from '../../../shell/platform.ts'
import { ErrorBoundary } from '../../../ui/ErrorBoundary.tsx'
import { onDemand } from '../../../ui/onDemand.ts'
import { useNearViewport } from '../../../ui/scrolling/nearViewport.ts'
import { onCardToolbarAction } from '../../cards/cardElement.ts'
import { useInlineDiagram } from './inlineDiagram.ts'

const CodeDiagramNodeView = onDemand(() => import('./CodeDiagramNodeView.tsx'))

/** A diagram's place in a memo. What shows it loads with the first one that is near what can be seen. */
export function CodeDiagramView({ editor, node, getPos }: ReactNodeViewProps) {
  const root = useRef<HTMLElement>(null)
  const [room, setRoom] = useState<HTMLElement | null>(null)
  // Somebody may be writing in one that a colleague moves out of sight.
  const isEditing = useInlineDiagram(({ id }) => id !== null && id === node.attrs.id)
  // So may the caption, which then asks the block's new view to open it.
  const [isAsked, setAsked] = useState(false)
  useEffect(() => onCardToolbarAction(root.current!, () => setAsked(true)), [])
  // The app may ask for any of them.
  const isShown = useNearViewport(room) || isEditing || isAsked || Platform.isApp()
  return (
    <NodeViewWrapper ref={root} className="diagram-block" data-block-toolbar="codeDiagram">
      <ErrorBoundary>
        {isShown ? (
          <Suspense fallback={<div className="diagram-card is-loading" aria-busy="true" />}>
            <CodeDiagramNodeView editor={editor} node={node} getPos={getPos} root={root} />
          </Suspense>
        ) : (
          <div ref={setRoom} className="diagram-card is-loading" aria-busy="true" />
        )}
      </ErrorBoundary>
    </NodeViewWrapper>
  )
}
