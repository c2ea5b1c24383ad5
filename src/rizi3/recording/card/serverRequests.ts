import { getHostProps } from '../../shell/config/hostConfiguration.ts'
import { type ApiEnvelope, requestServer } from '../../shell/services/requestServer.ts'

/** Somebody whom the user has named as the speaker: of one sentence, or of a voice sample. */
interface VoiceprintAnnotation {
  userId: string
  /** Who stood there before. */
  prevUserId?: string
  segmentId?: string
  audioUrl?: string
}

/** Teaches the service whose voice it was. Nobody waits for the answer. */
export function annotateVoiceprint(items: readonly VoiceprintAnnotation[]): void {
  const sourceId = getHostProps()?.documentId
  if (!items.length || !sourceId) return
  const url = '/call/npc/v1/auth/voiceprint/enroll-annotate'
  void requestServer({ url, method: 'POST', data: { source: 2, sourceId, items } })
}

/** Asks the server to write the summary of a card again. Undefined when no request was sent. */
export function requestSummaryRetry(cardId: string, lang?: string): Promise<ApiEnvelope> | undefined {
  const localId = getHostProps()?.docLocalId
  if (!localId) return undefined
  const data = { localId, cardId, ...(lang && lang !== 'auto' && { lang }) }
  return requestServer({ url: '/bff/auth/note/audio/summary/retry', method: 'POST', data })
}
