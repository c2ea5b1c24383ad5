import type { Editor } from '@tiptap/core'
import { ySyncPluginKey } from '@tiptap/y-tiptap'
import * as Y from 'yjs'
import { getAnchorQuote } from '../../collab/anchors/anchorText.ts'
import { createCommentAnchor } from '../../collab/anchors/commentAnchor.ts'
import { resolveRelativePosition } from '../../editing/yjs/relativePositions.ts'
import {
  type AnchoredThread,
  type AnchorUpdate,
  recordAnchorChangeInUndoItem,
  type StackItem,
} from './anchorHistory.ts'
import { findNearestTextMatch } from './findNearestTextMatch.ts'

/** Only the latest steps count: threads arrive within seconds. */
const LATEST_STEPS = 20

/** Whether a step deleted or inserted this item. */
export const isAmong = (items: StackItem['insertions'] | undefined, id: Y.ID | null | undefined): boolean =>
  Boolean(items && id && Y.isDeleted(items, id))

/**
 * Finds the content of a thread that a colleague wrote while this user moved, split or converted it: the latest undo
 * steps deleted the commented characters and inserted the same text anew.
 */
export function recoverLateThread(
  editor: Editor,
  { id: threadId, anchor: before, anchorText }: AnchoredThread,
  undoStack: readonly StackItem[],
): AnchorUpdate | null {
  const { item } = before.from
  if (!item || before.parts) return null
  const { store } = ySyncPluginKey.getState(editor.state)!.doc
  let character = Y.createID(item.client, item.clock)
  let first: StackItem | undefined
  for (const step of undoStack.slice(-LATEST_STEPS)) {
    const copy = isAmong(step.deletions, character) && findCopy(store, character, step)
    if (!copy) continue
    character = copy
    first ??= step
  }
  const place =
    first && resolveRelativePosition(editor.state, Y.createRelativePositionFromJSON({ item: character }))
  if (place == null) return null
  // The same words may stand elsewhere, too.
  const range = findNearestTextMatch(editor.state.doc, anchorText, place, ({ from }) => from === place)
  const fresh = range && createCommentAnchor(editor, range.from, range.to)
  if (!fresh) return null
  const anchor = { ...before, ...fresh }
  recordAnchorChangeInUndoItem(editor, [{ threadId, before, after: anchor }], first)
  return { threadId, anchor, anchorText: getAnchorQuote(editor, anchor) }
}

/** The copy of a deleted character that the same step inserted: it stands at the same offset in the same text. */
function findCopy(store: Y.Doc['store'], character: Y.ID, { deletions, insertions }: StackItem): Y.ID | null {
  const deleted = textsIn(store, deletions)
  const offsetIn = ({ ids }: CopiedText) => ids.findIndex(id => Y.compareIDs(id, character))
  const source = deleted.find(text => offsetIn(text) >= 0)
  if (!source) return null
  // Of several lines that read the same, each has its own copy.
  const order = deleted.filter(({ text }) => text === source.text).indexOf(source)
  const copy = textsIn(store, insertions).filter(({ text }) => text.includes(source.text))[order]
  return copy ? copy.ids[copy.text.indexOf(source.text) + offsetIn(source)] : null
}

interface CopiedText {
  text: string
  /** Of each character. */
  ids: Y.ID[]
}

/** What a step deleted or inserted in each Y.XmlText. */
function textsIn(store: Y.Doc['store'], among: StackItem['insertions']): CopiedText[] {
  const parents = new Set<Y.XmlText>()
  for (const [client, ranges] of among.clients) {
    for (const { clock: start, len } of ranges) {
      for (let clock = start; clock < start + len; ) {
        const item = Y.getItem(store, Y.createID(client, clock)) as Y.AbstractStruct
        if (item instanceof Y.Item && item.parent instanceof Y.XmlText) parents.add(item.parent)
        clock = item.id.clock + item.length
      }
    }
  }
  return [...parents].map(({ _start }) => {
    const found: CopiedText = { text: '', ids: [] }
    for (let item = _start; item; item = item.right) {
      if (!(item.content instanceof Y.ContentString)) continue
      for (let at = 0; at < item.length; at++) {
        const id = Y.createID(item.id.client, item.id.clock + at)
        if (!isAmong(among, id)) continue
        found.text += item.content.str[at]
        found.ids.push(id)
      }
    }
    return found
  })
}
