/** Why the editor can't do what the host asked for, with the text that goes with it. */
const FAILURES = {
  E_EDITOR_NOT_READY: 'E_EDITOR_NOT_READY: 编辑器实例不存在',
  E_PERMISSION_DENIED: 'Memo AI is unavailable',
  E_DEGRADED: 'E_DEGRADED: 版本兼容降级态，文档不完整',
  E_EMPTY_SELECTION: 'E_EMPTY_SELECTION: 当前无选区',
  E_DOCUMENT_ID_UNAVAILABLE: 'E_DOCUMENT_ID_UNAVAILABLE: 当前文档缺少 localId',
  E_ANCHOR_UNAVAILABLE: 'E_ANCHOR_UNAVAILABLE: 协同状态未就绪，取不到锚点',
}

export type HostErrorCode = keyof typeof FAILURES | 'E_EXECUTION_FAILED'

/** Ends the answer to a question of the host. Whoever answers turns it into the fields of a failed reply. */
export class EditorHostError extends Error {
  constructor(
    readonly code: keyof typeof FAILURES,
    text = FAILURES[code],
  ) {
    super(text)
  }
}

/** Why there is no answer. With `degraded`, the memo holds more than this build can show. */
export interface HostFailure {
  errorCode?: HostErrorCode
  error?: string
  degraded?: true
}

/** The fields of a failed reply. `work` names what failed when the fault itself says nothing. */
export function failedReply(fault: unknown, work = ''): HostFailure {
  if (fault instanceof EditorHostError) {
    const { code: errorCode, message: error } = fault
    return errorCode === 'E_DEGRADED' ? { degraded: true, error } : { errorCode, error }
  }
  const text = (fault instanceof Error && fault.message) || work
  return { errorCode: 'E_EXECUTION_FAILED', error: `E_EXECUTION_FAILED: ${text}` }
}
