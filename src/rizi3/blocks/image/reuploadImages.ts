import type { Editor } from '@tiptap/core'
import type { Node } from '@tiptap/pm/model'
import { type EditorState, Plugin, type Transaction } from '@tiptap/pm/state'
import { randomId } from '../../../common/randomId.ts'
import { findBlock } from '../../editing/yjs/relativePositions.ts'
import { type LocalChange, repairDocument } from '../../editing/yjs/repairDocument.ts'
import { type HostUploadNotice, onUploadResult, requestFileDrop } from '../uploads/hostUploads.ts'
import { MAX_UPLOAD_SIZE } from '../uploads/maxUploadSize.ts'
import { imageFileNameFromUrl, needsReupload } from './isOwnHostImage.ts'

/**
 * Has the host store pictures that lie elsewhere in the web: they may vanish, and tell a stranger who reads the memo.
 * One page marks each picture as "pending", and that page alone asks the host.
 */
export function reuploadImages(editor: Editor): Plugin[] {
  /** The pictures that this page marked and has yet to ask for, by block id. */
  const marked = new Map<string, string>()

  function mark(state: EditorState, change?: LocalChange): Transaction | null {
    if (!editor.isEditable) return null
    const transaction = state.tr
    const look = (node: Node, position: number) => {
      const { id, src, reuploadStatus } = node.attrs
      if (node.type.name === 'image' && id && !reuploadStatus && needsReupload(src)) {
        marked.set(id, src)
        transaction.setNodeAttribute(position, 'reuploadStatus', 'pending')
      }
      return !node.isTextblock
    }
    if (!change) state.doc.descendants(look)
    else for (const { newRange } of change.ranges) state.doc.nodesBetween(newRange.from, newRange.to, look)
    return transaction
  }

  const ask = new Plugin({
    view: () => ({
      update({ state }) {
        for (const [id, src] of marked) {
          const image = findBlock(state.doc, id)?.node
          if (image?.attrs.reuploadStatus === 'pending' && image.attrs.src === src) store(id, src)
        }
        marked.clear()
      },
    }),
  })

  function store(id: string, url: string) {
    const nodeId = randomId()
    const end = onUploadResult(nodeId, result => {
      end()
      if (!editor.isDestroyed) keep(id, url, result)
    })
    const fileName = imageFileNameFromUrl(url)
    requestFileDrop({ files: [], source: 'url', url, fileName, nodeId, maxSize: MAX_UPLOAD_SIZE })
  }

  function keep(id: string, source: string, { status, url }: HostUploadNotice) {
    const image = findBlock(editor.state.doc, id)
    if (!editor.isEditable || image?.node.type.name !== 'image' || image.node.attrs.src !== source) return
    const isStored = status === 'success' && url
    const transaction = editor.state.tr.setNodeAttribute(
      image.position,
      'reuploadStatus',
      isStored ? 'done' : 'failed',
    )
    if (isStored) transaction.setNodeAttribute(image.position, 'src', url)
    editor.view.dispatch(transaction.setMeta('addToHistory', false))
  }

  return [repairDocument('reuploadImages', mark), ask]
}
