import { insertBehindSelection } from '../../editing/commands/insertBehindSelection.ts'
import { asOneUndoStep } from '../../editing/yjs/asOneUndoStep.ts'
import { findBlock } from '../../editing/yjs/relativePositions.ts'
import { cleanMap } from './cleanMap.ts'
import { defaultPreview } from './defaultPreview.ts'
import { countTopics, type MindMapData, rootOf } from './mapData.ts'
import { mergeMaps } from './mergeMaps.ts'
import type { OpenMindMap } from './mindMapEditing.ts'

/** What somebody made of a map in its window. */
interface ChangedMap {
  before: MindMapData
  now: MindMapData
}

/** The changed map, together with what colleagues have saved since it was opened. */
export function withOthersChanges({ editor, id }: OpenMindMap, { before, now }: ChangedMap): MindMapData {
  const stored = cleanMap(findBlock(editor.state.doc, id)?.node.attrs.data)
  return rootOf(stored) ? mergeMaps(before, now, stored) : now
}

/**
 * Writes a changed map and its new picture at once, without a new one the picture stays. A map that somebody has removed
 * meanwhile comes back with the changes.
 */
export function saveMindMap(map: OpenMindMap, changed: ChangedMap, preview = '') {
  const { editor, id } = map
  if (editor.isDestroyed || !editor.isEditable) return
  const block = findBlock(editor.state.doc, id)
  const data = withOthersChanges(map, changed)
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
