/** A socket payload's own content; some events carry it inside `payload`. */
export function unwrapEnvelope(raw: unknown): unknown {
  const payload = (raw as { payload?: unknown } | null)?.payload
  return typeof payload === 'object' && payload !== null ? payload : raw
}
