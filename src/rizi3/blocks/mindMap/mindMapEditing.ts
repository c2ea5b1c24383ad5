import type { Editor } from '@tiptap/core'
import { create } from 'zustand'
import { asOneUndoStep } from '../../editing/yjs/asOneUndoStep.ts'
import { findBlock } from '../../editing/yjs/relativePositions.ts'
import { defaultPreview } from './defaultPreview.ts'
import { countTopics, rootOf } from './mapData.ts'

interface OpenMindMap {
  editor: Editor
  /** The block's id: others may move the block meanwhile. */
  id: string
  data: unknown
  isReadOnly: boolean
}

/** The map that is open over the page. */
export const useMindMapEditor = create<{ map: OpenMindMap | null }>()(() => ({ map: null }))

/** Writes a changed map and its new picture at once. */
export function saveMindMap({ editor, id }: OpenMindMap, data: object, preview: string) {
  const block = editor.isDestroyed || !editor.isEditable ? null : findBlock(editor.state.doc, id)
  if (block?.node.type.name !== 'mindMap') return
  const root = rootOf(data)
  const transaction = editor.state.tr.setNodeMarkup(block.position, undefined, {
    ...block.node.attrs,
    data,
    preview: preview || block.node.attrs.preview || defaultPreview(root?.topic ?? ''),
    nodeCount: root ? countTopics(root) : 1,
    lastEditTime: Date.now(),
  })
  asOneUndoStep(editor, () => editor.view.dispatch(transaction))
}
