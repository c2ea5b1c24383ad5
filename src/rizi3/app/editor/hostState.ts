import * as Y from 'yjs'
import { base64ToBytes } from '../../../common/base64.ts'
import { localIdOf } from '../../editing/yjs/sharedDocument.ts'
import type { HostProps } from '../../shell/config/hostProps.ts'
import { useEditorStore } from '../../shell/editorStore.ts'
import { markMilestone, reportTelemetry } from '../../shell/services/telemetry.ts'

type HostState = Partial<Pick<HostProps, 'stateBase64' | 'stateBase64SourceLocalId' | 'docLocalId'>>

const lastStates = new WeakMap<Y.Doc, string>()

/**
 * Merges the state that the host gives into the shared document. A state of another memo ends the connection instead:
 * merged once, it could never be taken out again. Answers whether the state was of this memo.
 */
export function applyHostState(yDoc: Y.Doc, props: HostState): boolean {
  const { stateBase64, stateBase64SourceLocalId, docLocalId: targetLocalId } = props
  if (!stateBase64 || lastStates.get(yDoc) === stateBase64) return true
  const { provider, documentId, docLocalId } = useEditorStore.getState()
  const own = localIdOf(yDoc)
  const named = [stateBase64SourceLocalId, targetLocalId].filter(Boolean)
  if (named.some(id => id !== own) || (provider && provider.document !== yDoc)) {
    console.error('[rizi3] Rejecting host state with mismatched document identity', {
      sourceLocalId: stateBase64SourceLocalId ?? '',
      targetLocalId: targetLocalId ?? '',
    })
    provider?.disconnect()
    return false
  }

  lastStates.set(yDoc, stateBase64)
  const stateBase64Length = stateBase64.length
  console.log('[MemoSwitchDebug]', 'subapp-apply-host-state', {
    time: new Date().toISOString(),
    host: { docLocalId: targetLocalId, stateBase64SourceLocalId },
    store: { documentId, docLocalId },
    stateBase64Length,
    clientId: yDoc.clientID,
  })
  markMilestone('subapp_state_decode_start', { stateBase64Length })
  const start = performance.now()
  try {
    const update = base64ToBytes(stateBase64)
    const decoded = performance.now()
    Y.applyUpdate(yDoc, update, 'host.set')
    const end = performance.now()
    markMilestone('subapp_state_decode_end', {
      durationMs: Math.round(end - start),
      base64DecodeMs: Math.round(decoded - start),
      applyUpdateMs: Math.round(end - decoded),
      stateBase64Length,
      stateByteLength: update.length,
    })
  } catch (error) {
    // The memo opens with what the server has.
    console.error('[rizi3] The host state is damaged', error)
    reportTelemetry({
      category: 'editor',
      type: 'HostStateDamaged',
      scene: 'host_state',
      severity: 'degraded',
      errmsg: error instanceof Error ? error.message : String(error),
      extra: { localId: own, stateBase64Length },
    })
  }
  return true
}
