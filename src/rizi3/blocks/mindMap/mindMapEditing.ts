import type { Editor } from '@tiptap/core'
import { create } from 'zustand'
import { insertBehindSelection } from '../../editing/commands/insertBehindSelection.ts'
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

/** Writes a changed map and its new picture at once. A map that somebody has removed meanwhile comes back with the changes. */
export function saveMindMap({ editor, id }: OpenMindMap, data: object, preview: string) {
  if (editor.isDestroyed || !editor.isEditable) return
  const block = findBlock(editor.state.doc, id)
  const root = rootOf(data)
  const attrs = {
    ...(block?.node.attrs ?? { id }),
    data,
    preview: preview || block?.node.attrs.preview || defaultPreview(root?.topic ?? ''),
    nodeCount: root ? countTopics(root) : 1,
    lastEditTime: Date.now(),
  }
  asOneUndoStep(editor, () =>
    block
      ? editor.view.dispatch(editor.state.tr.setNodeMarkup(block.position, undefined, attrs))
      : editor.commands.command(insertBehindSelection({ type: 'mindMap', attrs })),
  )
}
