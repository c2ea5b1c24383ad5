import { randomId } from '../../../common/randomId.ts'
import { hostBus } from '../../shell/bus/hostBus.ts'
import { getLiveEditor } from '../../shell/editorStore.ts'

interface UploadRequest {
  /** File types, as a file field takes them. */
  accept?: string
  /** How many files. */
  limit?: number
  /** In bytes. */
  maxSize?: number
}

declare module '../../shell/bus/hostEvents.ts' {
  interface ToPage {
    HostRequestUpload: UploadRequest
  }
}

const USUAL_MAX_SIZE = 2 ** 30

/** Lets the host begin an upload at the selection, until the returned function is called. */
export function listenForUploadRequests(): () => void {
  return hostBus.on('HostRequestUpload', ({ accept = '', limit, maxSize }) => {
    const editor = getLiveEditor()?.editor
    if (!editor?.isEditable || !editor.schema.nodes.imageUpload) return
    console.log('[useHostUploadRequest] 收到主项目上传请求')
    if (editor.view.dom.querySelector('.richkit-image-upload-previews')) {
      console.warn('[useHostUploadRequest] Upload in progress, please try again later')
      return
    }
    // Hosts write 0 for what they leave open.
    const attrs = { accept, limit: limit || 1, maxSize: maxSize || USUAL_MAX_SIZE, nodeId: randomId() }
    editor.chain().focus().insertContent({ type: 'imageUpload', attrs }).run()
  })
}
