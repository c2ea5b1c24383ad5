import { useEffect, useRef } from 'react'
import { hostBus } from '../../../shell/bus/hostBus.ts'
import type {} from '../hostDiagrams.ts'
import type { CodeDiagramData } from './sidecar.ts'
import type { SharedDiagram } from './useCodeDiagramData.ts'

interface HostSyncOptions extends SharedDiagram {
  /** In the native app, which edits sources in a page of their own. */
  enabled: boolean
  nodeId: string
}

/**
 * Takes over what was written in the app's page for a source. The answer has the app open that page: others may write in
 * the same source until it comes back.
 */
export function useCodeDiagramHostSync({ enabled, nodeId, ...diagram }: HostSyncOptions): () => void {
  const latest = useRef(diagram)
  latest.current = diagram
  const sent = useRef<CodeDiagramData>(undefined)

  useEffect(() => {
    if (!enabled || !nodeId) return undefined
    return hostBus.on('editor.codeDiagram.done', ({ id, src, languageType }) => {
      if (id !== nodeId || typeof src !== 'string') return
      const { readData, saveData, persistAttrsSnapshot } = latest.current
      const data = readData()
      const seen = sent.current ?? data
      sent.current = undefined
      const next = { src, languageType: languageType || data.languageType, lastEditTime: Date.now() }
      if (src === seen.src && next.languageType === data.languageType) return
      saveData(next, seen)
      persistAttrsSnapshot(readData())
    })
  }, [enabled, nodeId])

  return () => {
    const data = latest.current.readData()
    sent.current = data
    hostBus.emit('editor.codeDiagram.edit', {
      id: nodeId,
      languageType: data.languageType,
      src: data.src,
    })
  }
}
