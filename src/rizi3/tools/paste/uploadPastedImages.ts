import type { Editor } from '@tiptap/core'
import { Fragment, type Node, Slice } from '@tiptap/pm/model'
import { randomId } from '../../../common/randomId.ts'
import { imageFileNameFromUrl, needsReupload } from '../../blocks/image/isOwnHostImage.ts'
import { onUploadResult, requestFileDrop } from '../../blocks/uploads/hostUploads.ts'
import { MAX_UPLOAD_SIZE } from '../../blocks/uploads/maxUploadSize.ts'
import { replacePlaceholder, requestForPlaceholder } from '../../blocks/uploads/placeholderUploads.ts'

/**
 * Has the host store the pictures of pasted content that lie elsewhere in the web. Each waits as a placeholder, and
 * keeps its own address when the host can't store it.
 */
export function uploadPastedImages(editor: Editor, slice: Slice): Slice {
  const { imageUpload, image } = editor.schema.nodes
  if (!imageUpload || !image) return slice

  function placeholderFor(picture: Node): Node {
    const nodeId = randomId()
    requestForPlaceholder(nodeId, () => requestUrlImageUpload(editor, nodeId, picture))
    const { src: url } = picture.attrs
    return imageUpload.create({ accept: '', limit: 1, maxSize: MAX_UPLOAD_SIZE, nodeId, url })
  }

  const replaced = (content: Fragment): Fragment => {
    const nodes: Node[] = []
    content.forEach(node => {
      // Pictures of other memos have a status: their host has been asked.
      const isNew = node.type === image && !node.attrs.reuploadStatus && needsReupload(node.attrs.src)
      if (isNew) nodes.push(placeholderFor(node))
      else nodes.push(node.isLeaf || node.isTextblock ? node : node.copy(replaced(node.content)))
    })
    return Fragment.from(nodes)
  }
  return new Slice(replaced(slice.content), slice.openStart, slice.openEnd)
}

function requestUrlImageUpload(editor: Editor, nodeId: string, picture: Node) {
  const url: string = picture.attrs.src
  const keepAddress = () => {
    const attrs = { ...picture.attrs, reuploadStatus: 'failed' }
    replacePlaceholder(editor, nodeId, picture.type.create(attrs))
  }
  const end = onUploadResult(nodeId, ({ status }) => {
    end()
    if (status !== 'success') keepAddress()
  })
  try {
    const fileName = imageFileNameFromUrl(url)
    const request = {
      files: [],
      accept: '',
      maxSize: MAX_UPLOAD_SIZE,
      source: 'url',
      url,
      fileName,
      nodeId,
    } as const
    const fileId = requestFileDrop(request)
    console.log('[FilePaste] 已通知宿主上传 URL 图片', { fileId, name: fileName })
  } catch (error) {
    console.warn('[FilePaste] URL 图片上传准备失败，使用原 URL 展示', error)
    end()
    keepAddress()
  }
}
