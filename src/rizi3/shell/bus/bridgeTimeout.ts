/** What stands for an answer that never came. */
interface BridgeFailure {
  code: -1
  message: string
  data: null
}

const BRIDGE_TIMEOUT = 30_000

/** Ends the wait for what the host carries out. Never rejects: a failure is an answer, too. */
export function withBridgeTimeout<Answer>(
  answer: Promise<Answer>,
  onTimeout?: () => void,
): Promise<Answer | BridgeFailure> {
  return new Promise(resolve => {
    const timer = setTimeout(() => {
      console.warn(`[send_request] bridge timeout after ${BRIDGE_TIMEOUT} ms`)
      resolve(failure('bridge timeout'))
      onTimeout?.()
    }, BRIDGE_TIMEOUT)
    answer
      .then(resolve, error => resolve(failure((error as Error | undefined)?.message || 'request failed')))
      .finally(() => clearTimeout(timer))
  })
}

function failure(message: string): BridgeFailure {
  return { code: -1, message, data: null }
}
