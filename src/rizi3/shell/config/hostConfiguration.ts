import { create } from 'zustand'
import { maskedText } from '../../../common/maskedText.ts'
import { markMilestone } from '../services/telemetry.ts'
import { saveAuthData } from '../services/tokens.ts'
import { type HostProps, normalizeHostProps } from './hostProps.ts'

const useConfiguration = create<{ hostProps: HostProps | null }>(() => ({ hostProps: null }))

/** The host's configuration; null before the first one. */
export const useHostProps = (): HostProps | null => useConfiguration(state => state.hostProps)

/** The same for code outside of components. */
export const getHostProps = (): HostProps | null => useConfiguration.getState().hostProps

/** Calls the listener after each change of the configuration, until the returned function is called. */
export function subscribeHostProps(
  listener: (now: HostProps | null, before: HostProps | null) => void,
): () => void {
  return useConfiguration.subscribe((now, before) => listener(now.hostProps, before.hostProps))
}

/** Calls the listener when somebody else has logged in and the page stays. Some configurations leave the user out. */
export function onOtherUser(listener: () => void): () => void {
  let userId = getHostProps()?.userId
  return subscribeHostProps(now => {
    if (!now?.userId || now.userId === userId) return
    const isFirst = !userId
    userId = now.userId
    if (!isFirst) listener()
  })
}

/** Applies what the host sent. A configuration equal to the current one changes nothing. */
export function updateHostProps(raw: Record<string, unknown>): void {
  const { token, _sentAt } = raw
  console.log('[HostPropsProvider] received', { hasToken: Boolean(token) }, maskedText(raw))
  if (typeof token === 'string' && token) saveAuthData({ token })

  const before = getHostProps()
  const next = normalizeHostProps(raw)
  const { docLocalId, documentId, docName } = next
  if (before && isSame(before, next)) {
    console.log('[HostPropsProvider] unchanged', { docLocalId, documentId })
    markMilestone('subapp_props_update_skip', { docLocalId })
  } else {
    const previous = before && {
      docLocalId: before.docLocalId,
      documentId: before.documentId,
      docName: before.docName,
    }
    console.log('[HostPropsProvider] changed', previous, { docLocalId, documentId, docName })
    useConfiguration.setState({ hostProps: next })
  }
  markMilestone('subapp_props_received', {
    docLocalId,
    hasStateBase64: Boolean(next.stateBase64),
    ...(typeof _sentAt === 'number' && { busLatencyMs: Date.now() - _sentAt }),
  })
}

export function forgetHostProps(): void {
  useConfiguration.setState({ hostProps: null })
}

/** Same fields, same values; the time of sending tells nothing. */
function isSame(a: HostProps, b: HostProps): boolean {
  const fields = new Set([...Object.keys(a), ...Object.keys(b)])
  fields.delete('_sentAt')
  return [...fields].every(field => field in a && field in b && Object.is(a[field], b[field]))
}
