import { hostBus } from '../../shell/bus/hostBus.ts'
import type { HostFailure } from '../../shell/editorHostError.ts'
import { getRuntime } from '../core/index.ts'
import { isSupportedContentFormat } from '../ui/content/buildContent.ts'

const NOT_READY: HostFailure = { errorCode: 'E_EDITOR_NOT_READY', error: 'E_EDITOR_NOT_READY: 表格尚未挂载' }

/** Answers the host's questions for the content of the page's table, until the returned function is called. */
export function bindGridContentRequest(tableId: () => string): () => void {
  return hostBus.on('editor.content.get.request', (question, messageId) => {
    const { format = 'html', requestId = messageId } = question ?? {}
    if (!isSupportedContentFormat(format)) return
    const content = getRuntime().mountedTableContent?.(tableId())?.contentAs(format)
    const answer = content ? { content } : { content: '', ...NOT_READY }
    hostBus.emit('editor.content.get.response', { requestId, format, selectionOnly: false, ...answer })
  })
}
