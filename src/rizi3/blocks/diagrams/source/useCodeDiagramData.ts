import type { Editor } from '@tiptap/core'
import type { Node } from '@tiptap/pm/model'
import { useCallback, useEffect, useMemo, useRef, useSyncExternalStore } from 'react'
import type * as Y from 'yjs'
import { mergeText } from '../../../../common/mergeText.ts'
import { useEditorEditable } from '../../../editing/focus/followEditable.ts'
import { findBlock } from '../../../editing/yjs/relativePositions.ts'
import { getEditorSharedDoc } from '../../../editing/yjs/sharedDocument.ts'
import { useEditorStore } from '../../../shell/editorStore.ts'
import {
  type CodeDiagramData,
  dataOf,
  readCodeDiagramSidecar,
  seedCodeDiagramSidecar,
  sidecarOf,
  writeCodeDiagramSidecar,
} from './sidecar.ts'

/** How long the copy in the attributes waits for the next change, in ms. Of everybody present, one comes first. */
const MIRROR_DELAY = 1000
const MIRROR_SPREAD = 3000

export const isSameData = (one: CodeDiagramData, other: CodeDiagramData) =>
  one.src === other.src && one.languageType === other.languageType && one.lastEditTime === other.lastEditTime

export interface SharedDiagram {
  data: CodeDiagramData
  /** The data at this moment, which may be ahead of what is drawn. */
  readData(): CodeDiagramData
  /** Writes a source that was made of `seen`. What others wrote since then stays. False while the memo can't be edited. */
  saveData(next: CodeDiagramData, seen?: CodeDiagramData): boolean
  /** Writes the data into the block's attributes, which undo leaves alone. */
  persistAttrsSnapshot(data: CodeDiagramData): void
}

/** The data of one diagram: shared beside the text, else in the block's attributes. */
export function useCodeDiagramData(
  editor: Editor,
  node: Node,
  { alignAttrs }: { alignAttrs: boolean },
): SharedDiagram {
  const id: string = node.attrs.id || ''
  const yDoc = getEditorSharedDoc(editor)
  const isEditable = useEditorEditable(editor)
  const { src, languageType, lastEditTime } = node.attrs
  const attributes = useMemo(
    () => dataOf({ src, languageType, lastEditTime }),
    [src, languageType, lastEditTime],
  )
  const shared = useSidecarEntry(yDoc, id)
  const data = shared ?? attributes
  /** What was written before the server's version was here. */
  const unsynced = useRef<{ seen: CodeDiagramData; next: CodeDiagramData }>(undefined)

  const readData = useCallback(() => {
    const stored = yDoc && id ? readCodeDiagramSidecar(yDoc, id) : null
    return stored ?? dataOf(findBlock(editor.state.doc, id)?.node.attrs ?? {})
  }, [editor, yDoc, id])

  const persistAttrsSnapshot = useCallback(
    (next: CodeDiagramData) => {
      const block = editor.isDestroyed || !editor.isEditable ? null : findBlock(editor.state.doc, id)
      if (block?.node.type.name !== 'codeDiagram' || isSameData(dataOf(block.node.attrs), next)) return
      const { tr } = editor.state
      tr.setNodeMarkup(block.position, undefined, { ...block.node.attrs, ...next })
      editor.view.dispatch(tr.setMeta('addToHistory', false))
    },
    [editor, id],
  )

  const saveData = useCallback(
    (next: CodeDiagramData, seen = readData()) => {
      if (!editor.isEditable || useEditorStore.getState().compatBlocked) {
        console.warn('[CodeDiagram] 只读或降级态，未保存', id)
        return false
      }
      const stored = yDoc && readCodeDiagramSidecar(yDoc, id)
      if (yDoc && id && (stored || isSynced())) {
        const current = stored ?? seen
        // Others may be writing the first words of the same source right now.
        seedCodeDiagramSidecar(yDoc, id, current)
        writeCodeDiagramSidecar(yDoc, id, { ...next, src: mergeText(seen.src, next.src, current.src) })
        return true
      }
      unsynced.current = { seen: unsynced.current?.seen ?? seen, next }
      persistAttrsSnapshot(next)
      return true
    },
    [editor, yDoc, id, readData, persistAttrsSnapshot],
  )

  // The source moves out of the attributes once it is certain that nobody has done that already.
  const current = useRef(attributes)
  current.current = attributes
  // A renewed connection has a provider of its own.
  const provider = useEditorStore(state => state.provider)
  useEffect(() => {
    if (!isEditable || !yDoc || !id) return undefined
    const seed = () => {
      const { seen, next } = unsynced.current ?? {}
      unsynced.current = undefined
      // What was written here comes after: others seed the source as it was before, and must make the same entry.
      const before = seen ?? current.current
      if (before.src && !sidecarOf(yDoc).has(id)) seedCodeDiagramSidecar(yDoc, id, before)
      if (next) saveData(next, seen)
    }
    const timer = isSynced() ? setTimeout(seed) : undefined
    provider?.on('synced', seed)
    return () => {
      clearTimeout(timer)
      provider?.off('synced', seed)
    }
  }, [isEditable, yDoc, id, provider, saveData])

  useEffect(() => {
    if (!alignAttrs || !isEditable || !shared || !yDoc || isSameData(shared, attributes)) return undefined
    const delay = MIRROR_DELAY + (yDoc.clientID % MIRROR_SPREAD)
    const timer = setTimeout(() => persistAttrsSnapshot(shared), delay)
    return () => clearTimeout(timer)
  }, [alignAttrs, isEditable, shared, attributes, yDoc, persistAttrsSnapshot])

  return { data, readData, saveData, persistAttrsSnapshot }
}

function isSynced(): boolean {
  const { provider } = useEditorStore.getState()
  return !provider || provider.synced
}

function useSidecarEntry(yDoc: Y.Doc | undefined, id: string): CodeDiagramData | null {
  const known = useRef<CodeDiagramData | null>(null)
  const subscribe = useCallback(
    (changed: () => void) => {
      if (!yDoc || !id) return () => {}
      const sources = sidecarOf(yDoc)
      const look = (events: Y.YEvent<Y.AbstractType<unknown>>[]) => {
        if (events.some(({ path, keys }) => (path.length ? path[0] === id : keys.has(id)))) changed()
      }
      sources.observeDeep(look as never)
      return () => sources.unobserveDeep(look as never)
    },
    [yDoc, id],
  )
  return useSyncExternalStore(subscribe, () => {
    const now = yDoc && id ? readCodeDiagramSidecar(yDoc, id) : null
    if (!now || !known.current || !isSameData(now, known.current)) known.current = now
    return known.current
  })
}
