import type { Editor } from '@tiptap/core'
import { create } from 'zustand'

export interface OpenMindMap {
  editor: Editor
  /** The block's id: others may move the block meanwhile. */
  id: string
  data: unknown
  isReadOnly: boolean
}

/** The map that is open over the page. */
export const useMindMapEditor = create<{ map: OpenMindMap | null }>()(() => ({ map: null }))
