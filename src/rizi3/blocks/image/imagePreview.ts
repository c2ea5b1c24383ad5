import type { Editor } from '@tiptap/core'
import type { Node } from '@tiptap/pm/model'
import { MEDIA_TYPE, requestMediaPreview } from '../files/requestMediaPreview.ts'

const IMAGE_ENDING = /\.(jpe?g|png|gif|webp|bmp|svg|ico)$/i

/** Has the host show all pictures of the memo, beginning with this one. */
export function openImagePreview(editor: Editor, src: string, getPos: () => number | undefined) {
  if (!src) return
  const images: Node[] = []
  let index = -1
  editor.state.doc.descendants((node, position) => {
    if (node.type.name === 'image') {
      if (index < 0 && (position === getPos() || node.attrs.src === src)) index = images.length
      images.push(node)
    }
    return !node.isTextblock
  })
  if (index < 0) return
  const mediaList = images.map(({ attrs }) => {
    const url: string = attrs.src ?? ''
    const lastPart = url.slice(url.lastIndexOf('/') + 1)
    return {
      url,
      fileName: ensureImageExtension(attrs.alt || attrs.title || lastPart || 'image', url),
      fileId: lastPart || `image-${Date.now()}`,
      expireTime: 0,
      type: MEDIA_TYPE.image,
      fileSize: 0,
    }
  })
  requestMediaPreview({ index, type: MEDIA_TYPE.image, mediaList })
}

export function ensureImageExtension(name: string, url: string): string {
  if (IMAGE_ENDING.test(name)) return name
  const lastPart = url.slice(url.lastIndexOf('/') + 1).split('?')[0]
  return name + (IMAGE_ENDING.exec(lastPart)?.[0].toLowerCase() ?? '.jpg')
}
