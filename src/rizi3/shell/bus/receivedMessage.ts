/** A message as hosts write it: the native app beside its command id, the container alike or bare. */
type Message = Record<string, unknown>

const ENVELOPE_FIELDS = new Set([
  'id',
  'type',
  'cmdId',
  'commandId',
  'params',
  'payload',
  'invokeSource',
  '_source',
])

/** What a listener gets for a message of the host: the event's payload, and the request's id when there is one. */
export function readMessage(
  event: string,
  message: unknown,
): [payload: unknown, requestId: string | undefined] {
  if (!isRecord(message)) return [message, undefined]
  const content = message.params ?? message.payload
  const isEnvelope = 'cmdId' in message || (isRecord(content) && hasOnlyEnvelopeFields(message))
  const requestId = isEnvelope && typeof message.id === 'string' ? message.id : undefined
  if (!event.startsWith('toolbar.command.')) return [isEnvelope ? (content ?? {}) : message, requestId]

  const { commandId = message.cmdId, invokeSource } = message
  const payload = content ?? ('cmdId' in message ? {} : message)
  return [{ commandId, payload, ...(invokeSource !== undefined && { invokeSource }) }, requestId]
}

function hasOnlyEnvelopeFields(message: Message): boolean {
  return Object.keys(message).every(field => ENVELOPE_FIELDS.has(field))
}

function isRecord(value: unknown): value is Message {
  return typeof value === 'object' && value !== null && !Array.isArray(value)
}
