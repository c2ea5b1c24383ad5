import * as Y from 'yjs'
import { base64ToBytes } from '../../common/base64.ts'
import { localIdOf } from '../editing/sharedDocument.ts'
import { useEditorStore } from '../shell/editorStore.ts'
import type { HostProps } from '../shell/hostProps.ts'
import { markMilestone, reportTelemetry } from '../shell/telemetry.ts'

type HostState = Pick<HostProps, 'stateBase64SourceLocalId'> & { stateBase64: string; docLocalId?: string }

/**
 * Merges the state that the host gives into the shared document. A state of another memo ends the connection instead:
 * merged once, it could never be taken out again.
 */
export function applyHostState(document: Y.Doc, { stateBase64, ...ids }: HostState) {
  const { provider, documentId, docLocalId } = useEditorStore.getState()
  const own = localIdOf(document)
  const sourceLocalId = ids.stateBase64SourceLocalId ?? ids.docLocalId
  const isOfThisMemo =
    (!sourceLocalId || sourceLocalId === own) && (!ids.docLocalId || ids.docLocalId === own)
  if (!isOfThisMemo || (provider && provider.document !== document)) {
    console.error('[rizi3] Rejecting host state with mismatched document identity', {
      sourceLocalId: ids.stateBase64SourceLocalId ?? '',
      targetLocalId: ids.docLocalId ?? '',
    })
    provider?.disconnect()
    return
  }

  const stateBase64Length = stateBase64.length
  console.log('[MemoSwitchDebug]', 'subapp-apply-host-state', {
    time: new Date().toISOString(),
    host: ids,
    store: { documentId, docLocalId },
    stateBase64Length,
    clientId: document.clientID,
  })
  markMilestone('subapp_state_decode_start', { stateBase64Length })
  const start = performance.now()
  try {
    const update = base64ToBytes(stateBase64)
    const decoded = performance.now()
    Y.applyUpdate(document, update, 'host.set')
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
}
