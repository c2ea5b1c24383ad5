import { isRecord } from '../../../common/isRecord.ts'
import { withoutNulls } from '../../../common/withoutNulls.ts'

/** What stands beside the payload's own fields when a host writes them at the top of its message. */
const NATIVE_ENVELOPE = ['id', 'type', 'cmdId', 'commandId', 'params', 'payload', 'invokeSource', '_source']
const CONTAINER_ENVELOPE = ['commandId', 'payload', 'invokeSource', '_source']

/**
 * What a listener gets for a message of the host: the event's payload, and the request's id when one stands beside it.
 * The native app writes `params` beside `cmdId`, the container `payload`; both may write the fields at the top instead.
 */
export function readMessage(
  event: string,
  message: unknown,
): [payload: unknown, requestId: string | undefined] {
  if (!isRecord(message)) return [message ?? {}, undefined]
  const isNative = 'cmdId' in message
  const content = [message.params, message.payload].find(isRecord)
  const fields = content ?? without(message, isNative ? NATIVE_ENVELOPE : CONTAINER_ENVELOPE)
  // The commands of databases also have members in which null is a value: an empty cell, or no filter.
  const payload = event.startsWith('editor.grid.') ? fields : withoutNulls(fields)
  const id = message.requestId ?? (isNative || content ? message.id : undefined)
  const requestId = typeof id === 'string' ? id : undefined
  if (!event.startsWith('toolbar.command.')) return [payload, requestId]

  const { commandId = message.cmdId, invokeSource } = message
  return [{ commandId, payload, ...(invokeSource !== undefined && { invokeSource }) }, requestId]
}

function without(message: Record<string, unknown>, fields: readonly string[]) {
  return Object.fromEntries(Object.entries(message).filter(([name]) => !fields.includes(name)))
}
