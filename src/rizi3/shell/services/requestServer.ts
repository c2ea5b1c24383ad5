import type { NativeResult } from '../../../bridge/messages.ts'
import { withBridgeTimeout } from '../bus/bridgeTimeout.ts'
import { getContainer } from '../container.ts'
import { Platform } from '../platform.ts'

export interface ServerRequest {
  /** A path on the server. */
  url: string
  method: 'GET' | 'POST'
  /** The body of a POST, the parameters of a GET. */
  data?: unknown
  /** The database table that the request is about, for the host's own handling. */
  databaseTableId?: string
}

/** Every answer of the server. `code` 0 means success. */
export interface ApiEnvelope<Data = unknown> {
  code: number
  msg: string
  data: Data
}

/**
 * Has the host carry a request to the server, with its own login. Never rejects: when the server can't be reached, the
 * answer's `code` is -1.
 */
export async function requestServer<Data = unknown>(request: ServerRequest): Promise<ApiEnvelope<Data>> {
  try {
    const answer = await (Platform.isApp() ? withBridgeTimeout(askNativeApp(request)) : askContainer(request))
    if (!isEnvelope(answer)) throw new Error('no answer')
    return { ...answer, msg: answer.msg ?? answer.message ?? '' } as ApiEnvelope<Data>
  } catch (error) {
    return { code: -1, msg: (error as Error | undefined)?.message ?? '', data: null as Data }
  }
}

async function askContainer(request: ServerRequest): Promise<unknown> {
  const carry = getContainer()?.request
  if (!carry) throw new Error('No host carries requests to the server')
  return carry(request)
}

function askNativeApp({ url, method, data, databaseTableId }: ServerRequest): Promise<unknown> {
  return new Promise((answered, failed) =>
    window.vesk.request({
      url,
      method,
      data,
      databaseTableId,
      success: ({ data: http }) => answered((http as { data?: unknown }).data),
      fail: result => {
        const refusal = (result.data as { data?: unknown } | undefined)?.data
        // A server that refuses says why; a success that it claims all the same is none.
        if (isEnvelope(refusal) && refusal.code !== 0) answered(refusal)
        else failed(new Error(result.message))
      },
    }),
  )
}

function isEnvelope(answer: unknown): answer is NativeResult {
  return typeof answer === 'object' && answer !== null && 'code' in answer
}
