import type { Plugin } from '@tiptap/pm/state'
import { ySyncPluginKey } from '@tiptap/y-tiptap'
import { repairDocument } from '../../editing/yjs/repairDocument.ts'
import { awarenessStatesOf } from '../../editing/yjs/sharedDocument.ts'
import { needsReupload } from '../image/isOwnHostImage.ts'
import { isRequestedHere } from './placeholderUploads.ts'

/**
 * Turns placeholders whose page was closed during the upload into pictures at their own address, which are then stored
 * anew. While others have the memo open, the upload may still be one of theirs.
 */
export const bringBackPictures = (): Plugin =>
  repairDocument('bringBackPictures', (state, change) => {
    const shared = ySyncPluginKey.getState(state)?.doc
    if (change || (shared && awarenessStatesOf(shared).size > 1)) return null
    const transaction = state.tr
    state.doc.descendants((node, position) => {
      const { id, url, nodeId } = node.attrs
      if (node.type.name === 'imageUpload' && needsReupload(url) && !isRequestedHere(nodeId))
        transaction.setNodeMarkup(position, state.schema.nodes.image, { id, src: url })
      return !node.isTextblock
    })
    return transaction
  })
