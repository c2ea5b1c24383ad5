import type { JSONContent } from '@tiptap/core'
import { useEffect, useRef, useState } from 'react'
import type * as Y from 'yjs'
import { DisplayExtensionKit } from '../kits/displayKit.ts'
import { hostBus } from '../shell/bus/hostBus.ts'
import { useHostProps } from '../shell/config/hostConfiguration.ts'
import { stacksColumns } from '../shell/config/viewScene.ts'
import { useEditorStore } from '../shell/editorStore.ts'
import { BusyIndicator } from '../ui/controls/BusyIndicator.tsx'
import { SemanticDiffViewer } from './SemanticDiffViewer.tsx'
import { docAtSnapshot, docFromStateBase64, sharedDocToJSON } from './savedVersions.ts'

declare module '../shell/bus/hostEvents.ts' {
  interface ToHost {
    /** How high the comparison of two versions is, in px. */
    'diff.content.height': { height: number }
  }
}

export interface DiffComparisonProps {
  /** Yjs snapshots of the older and the newer version, in Base64. Without the older one, the newer stands alone. */
  prevSnapshot?: string
  snapshot?: string
  /** The state to restore them from. Without it, they come from the memo that the editor store has open. */
  currentStateBase64?: string
}

/** `older` is missing where one version stands alone. */
interface Versions {
  older?: JSONContent
  newer: JSONContent
}

const EXTENSIONS = DisplayExtensionKit({ selectable: false })

/** Restores two versions of a memo and shows what changed between them. */
export function DiffComparison(props: DiffComparisonProps) {
  const { snapshot, currentStateBase64 } = props
  const liveDocument = useEditorStore(({ connectionState, yDoc }) =>
    connectionState.isConnected && connectionState.isSynced ? yDoc : null,
  )
  const isThere = Boolean(currentStateBase64 || (snapshot && liveDocument))
  /** Null when nothing can be shown. A connection that is lost later takes nothing away. */
  const [versions, setVersions] = useState<Versions | null>()

  // biome-ignore lint/correctness/useExhaustiveDependencies: other versions are shown by another component
  useEffect(() => {
    if (!isThere || versions !== undefined) return
    setVersions(loadVersions(props, liveDocument))
  }, [isThere])

  useEffect(() => {
    if (!snapshot && !currentStateBase64) console.warn('[DiffComparison] There is nothing to show')
  }, [snapshot, currentStateBase64])

  if (versions) return <ShownVersions {...versions} />
  return snapshot && versions === undefined ? <BusyIndicator /> : null
}

function loadVersions(
  { prevSnapshot, snapshot, currentStateBase64 }: DiffComparisonProps,
  liveDocument: Y.Doc | null,
): Versions | null {
  try {
    const source = currentStateBase64 ? docFromStateBase64(currentStateBase64) : liveDocument!
    if (!snapshot) return { newer: sharedDocToJSON(source) }
    try {
      const newer = sharedDocToJSON(docAtSnapshot(source, snapshot))
      return prevSnapshot ? { older: sharedDocToJSON(docAtSnapshot(source, prevSnapshot)), newer } : { newer }
    } catch (error) {
      console.warn('[DiffComparison] A version could not be restored', error)
      return { newer: sharedDocToJSON(source) }
    }
  } catch (error) {
    console.warn('[DiffComparison] The memo could not be loaded', error)
    return null
  }
}

function ShownVersions({ older, newer }: Versions) {
  const container = useRef<HTMLDivElement>(null)
  const hostProps = useHostProps()

  useEffect(() => {
    const element = container.current!
    let last: number | undefined
    const observer = new ResizeObserver(() => {
      const height = element.scrollHeight
      if (height !== last) hostBus.emit('diff.content.height', { height })
      last = height
    })
    observer.observe(element)
    return () => observer.disconnect()
  }, [])

  const classes = ['diff-comparison-container']
  if (!older) classes.push('single-snapshot-mode')
  if (stacksColumns(hostProps)) classes.push('mobile-column-stack')
  return (
    <div ref={container} className={classes.join(' ')}>
      <div className="diff-comparison-content">
        <SemanticDiffViewer oldDoc={older ?? newer} newDoc={newer} extensions={EXTENSIONS} />
      </div>
    </div>
  )
}
