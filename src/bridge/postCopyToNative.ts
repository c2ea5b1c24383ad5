import type { NativeMessage } from './messages.ts'

/**
 * Hands copied HTML to the native app as the answer to the request `id` that asked for the copy. Goes straight to the
 * app's handler, whatever the user agent says. Answers whether a handler took it.
 */
export async function postCopyToNative(id: string, html: string): Promise<boolean> {
  if (!id || !html) return false
  const message: NativeMessage = { id, type: 0, cmdId: 'editor.content.copy', params: { html } }
  const ios = window.webkit?.messageHandlers?.onMessage
  try {
    if (ios?.postMessage) ios.postMessage(JSON.stringify(message))
    else if (window.android?.onMessage) window.android.onMessage(JSON.stringify(message))
    else return false
    return true
  } catch {
    return false
  }
}
