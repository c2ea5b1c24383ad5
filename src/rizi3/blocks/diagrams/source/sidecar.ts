import type { Editor } from '@tiptap/core'
import { Fragment, Slice } from '@tiptap/pm/model'
import { ySyncPluginKey } from '@tiptap/y-tiptap'
import * as Y from 'yjs'
import { isRecord } from '../../../../common/isRecord.ts'
import { textChange } from '../../../../common/mergeText.ts'
import { writeUnderSharedId } from '../../../collab/binding/writeAsEveryone.ts'
import { getEditorSharedDoc } from '../../../editing/yjs/sharedDocument.ts'
import { useEditorStore } from '../../../shell/editorStore.ts'
import { DEFAULT_DIAGRAM_LANGUAGE } from './diagramLanguages.ts'

/** What a diagram is drawn from. */
export interface CodeDiagramData {
  src: string
  languageType: string
  /** In ms since the epoch; 0 when unknown. */
  lastEditTime: number
}

/**
 * The sources of all diagrams lie in a map of the Y.Doc beside the memo's text, by block id: there several people can write
 * in one source. The attributes of a block hold a copy for those who read only the text.
 */
const SIDECAR = 'codeDiagrams'

export const sidecarOf = (yDoc: Y.Doc) => yDoc.getMap(SIDECAR)

/** Changes a shared text into another one, so that what others write elsewhere in it stays. */
export function applyMinimalTextDiff(text: Y.Text, next: string) {
  const change = textChange(text.toString(), next)
  if (change?.length) text.delete(change.from, change.length)
  if (change?.inserted) text.insert(change.from, change.inserted)
}

/** Null for a diagram whose source is only in its attributes. */
export function readCodeDiagramSidecar(yDoc: Y.Doc, id: string): CodeDiagramData | null {
  const entry = sidecarOf(yDoc).get(id)
  if (entry instanceof Y.Map) return dataOf(Object.fromEntries(entry.entries()))
  return isRecord(entry) ? dataOf(entry) : null
}

/** Diagram data from attributes or a shared entry, which anybody may have written. */
export function dataOf({ src, languageType, lastEditTime }: Record<string, unknown>): CodeDiagramData {
  return {
    src: src instanceof Y.Text ? src.toString() : typeof src === 'string' ? src : '',
    languageType: typeof languageType === 'string' && languageType ? languageType : DEFAULT_DIAGRAM_LANGUAGE,
    lastEditTime: typeof lastEditTime === 'number' ? lastEditTime : 0,
  }
}

export function writeCodeDiagramSidecar(yDoc: Y.Doc, id: string, data: CodeDiagramData) {
  if (useEditorStore.getState().compatBlocked) {
    console.warn('[CodeDiagram] 版本兼容降级态，跳过 sidecar 写入', id)
    return
  }
  // With the origin of edits: the host's copy of the memo is due.
  yDoc.transact(() => {
    const entry = sidecarOf(yDoc).get(id)
    if (!(entry instanceof Y.Map)) {
      createEntry(yDoc, id, data)
      return
    }
    const text = entry.get('src')
    if (text instanceof Y.Text) applyMinimalTextDiff(text, data.src)
    else entry.set('src', new Y.Text(data.src))
    for (const name of ['languageType', 'lastEditTime'] as const)
      if (entry.get(name) !== data[name]) entry.set(name, data[name])
  }, ySyncPluginKey)
}

/**
 * Makes the shared entry of a source that has none yet, or one in the older form of a plain object. Everybody who sees the
 * block may do so at once, from the same data, and the entry must exist once: of two, Yjs would drop one with all that was
 * written in it.
 */
export function seedCodeDiagramSidecar(yDoc: Y.Doc, id: string, data: CodeDiagramData) {
  const entries = sidecarOf(yDoc)
  if (entries.get(id) instanceof Y.Map || useEditorStore.getState().compatBlocked) return
  const key = JSON.stringify([SIDECAR, id, data, entries._map.get(id)?.lastId])
  writeUnderSharedId(yDoc, key, () => createEntry(yDoc, id, data))
}

function createEntry(yDoc: Y.Doc, id: string, { src, languageType, lastEditTime }: CodeDiagramData) {
  const entry = new Y.Map<unknown>(Object.entries({ src: new Y.Text(src), languageType, lastEditTime }))
  sidecarOf(yDoc).set(id, entry)
}

/** A part of the document in which each diagram has its shared source. */
export function hydrateCodeDiagramSlice(editor: Editor, slice: Slice): Slice {
  try {
    const yDoc = getEditorSharedDoc(editor)
    const content = yDoc ? withSources(yDoc, slice.content) : slice.content
    return content === slice.content ? slice : new Slice(content, slice.openStart, slice.openEnd)
  } catch (error) {
    console.warn('[hydrateCodeDiagramSlice] 补齐失败，按原样复制:', error)
    return slice
  }
}

function withSources(yDoc: Y.Doc, content: Fragment): Fragment {
  const nodes = content.content.map(node => {
    if (node.type.name === 'codeDiagram') {
      const shared = readCodeDiagramSidecar(yDoc, node.attrs.id ?? '')
      return node.type.create({ ...node.attrs, ...shared }, null, node.marks)
    }
    const inner = withSources(yDoc, node.content)
    return inner === node.content ? node : node.copy(inner)
  })
  return nodes.some((node, at) => node !== content.child(at)) ? Fragment.fromArray(nodes) : content
}
