import type { Node } from '@tiptap/pm/model'
import type { EditorState } from '@tiptap/pm/state'
import { type ProsemirrorBinding, ySyncPluginKey } from '@tiptap/y-tiptap'
import * as Y from 'yjs'
import { getCardId } from '../blockTypes.ts'

/**
 * The Yjs relative position of a ProseMirror position: it points at the item right behind. Remember this across remote
 * edits, never the position itself: y-tiptap applies a remote change by replacing whole blocks, so `mapping` loses every
 * position in them.
 */
export function relativePositionAt(state: EditorState, position: number): Y.RelativePosition | null {
  return relativeAt(state, position, 0)
}

/**
 * The relative position of a range's end: it stays with the last thing inside. Else the range would swallow the next line
 * when somebody joins the two, and whatever is written in its place once its own text is deleted.
 */
export function relativeEndAt(state: EditorState, position: number): Y.RelativePosition | null {
  return relativeAt(state, position, -1)
}

/**
 * The ProseMirror position of a relative position, or null when its block was deleted. Undo restores content as new items,
 * and only the client that did so can follow a position to them: see `isRestoredHere`.
 */
export function resolveRelativePosition(
  state: EditorState,
  relative: Y.RelativePosition,
  doc = state.doc,
): number | null {
  const binding = ySyncPluginKey.getState(state)?.binding
  if (!binding) return null
  const found = Y.createAbsolutePositionFromRelativePosition(relative, binding.doc)
  if (!found) return null

  const path: Y.AbstractType<unknown>[] = []
  for (let type: Y.AbstractType<unknown> = found.type; type !== binding.type; ) {
    if (!type._item || type._item.deleted) return null
    path.unshift(type)
    type = type._item.parent as Y.AbstractType<unknown>
  }

  let shared = binding.type
  let node = doc
  let position = 0
  for (const type of path) {
    const inside = findShown(type, shared, node, binding)
    if (!inside) return null
    if (type instanceof Y.XmlText) return position + inside.from + found.index
    shared = type as Y.XmlElement
    node = inside.node!
    position += inside.from + 1
  }
  const next = first(shownChildren(shared, node, binding), ({ index }) => index >= found.index)
  return position + (next?.from ?? node.content.size)
}

/**
 * Whether an undo or redo of this client has restored the content that a relative position names. All others know the new
 * items only as text that somebody wrote: whoever remembers the position for them must give them a new one.
 */
export function isRestoredHere(
  { store }: Y.Doc,
  { item, type }: Pick<Y.RelativePosition, 'item' | 'type'>,
): boolean {
  const id = item ?? type
  if (!id || Y.getState(store, id.client) <= id.clock) return false
  const named = Y.getItem(store, id) as Y.AbstractStruct
  return named instanceof Y.Item && named.redone !== null
}

/** The block with this id, or null. */
export function findBlock(doc: Node, id: string | null): { position: number; node: Node } | null {
  if (!id) return null
  let found: { position: number; node: Node } | null = null
  doc.descendants((node, position) => {
    if (!found && getCardId(node) === id) found = { position, node }
    return !found && !node.isTextblock
  })
  return found
}

/** All Y.XmlTexts of the document, in order, with the ProseMirror positions of their content. */
export function xmlTextsIn(
  state: EditorState,
  doc = state.doc,
): { text: Y.XmlText; from: number; to: number }[] {
  const { binding } = ySyncPluginKey.getState(state)!
  const texts: ReturnType<typeof xmlTextsIn> = []
  function collect(shared: Y.XmlFragment, parent: Node, start: number) {
    for (const { child, node, from, to } of shownChildren(shared, parent, binding)) {
      if (child instanceof Y.XmlText) texts.push({ text: child, from: start + from, to: start + to })
      else collect(child, node!, start + from + 1)
    }
  }
  collect(binding.type, doc, 0)
  return texts
}

function relativeAt(state: EditorState, position: number, assocAtEnd: 0 | -1): Y.RelativePosition | null {
  const binding = ySyncPluginKey.getState(state)?.binding
  if (!binding || !(position >= 0 && position <= state.doc.content.size)) return null
  let shared = binding.type
  let node = state.doc
  let offset = position
  for (;;) {
    let last: ShownChild | undefined
    const next =
      blockAt(shared, node, offset, binding) ??
      first(shownChildren(shared, node, binding), child => {
        last = child
        return offset < child.to
      })
    if (next?.child instanceof Y.XmlText) return createIn(next.child, offset - next.from, assocAtEnd)
    if (next?.from === offset) return createIn(shared, next.index, 0)
    if (!next) {
      if (last?.child instanceof Y.XmlText) return createIn(last.child, last.child.length, assocAtEnd)
      return createIn(shared, shared.length, assocAtEnd)
    }
    shared = next.child as Y.XmlElement
    node = next.node!
    offset -= next.from + 1
  }
}

/** The child at an offset of a node that holds only blocks. Each key asks for one of a memo's thousands. */
function blockAt(
  shared: Y.XmlFragment,
  parent: Node,
  offset: number,
  { invalidContentError }: ProsemirrorBinding,
): ShownChild | undefined {
  const isOfBlocks = !parent.isLeaf && !parent.inlineContent
  if (!isOfBlocks || invalidContentError || shared.length !== parent.childCount) return
  const { node, index, offset: from } = parent.childAfter(offset)
  return node ? { child: shared.get(index), index, from, to: from + node.nodeSize, node } : undefined
}

function first<Item>(items: Iterable<Item>, isWanted: (item: Item) => boolean): Item | undefined {
  for (const item of items) if (isWanted(item)) return item
  return undefined
}

/** The published types allow only `assoc` 0. */
const createIn = Y.createRelativePositionFromTypeIndex as (
  type: Y.XmlFragment | Y.XmlText,
  index: number,
  assoc: 0 | -1,
) => Y.RelativePosition

interface ShownChild {
  child: Y.XmlElement | Y.XmlText
  /** Its index among the Yjs children. */
  index: number
  /** Its offsets in the ProseMirror node's content. */
  from: number
  to: number
  /** The node of a Y.XmlElement. A Y.XmlText has one for each run of marks. */
  node?: Node
}

const shownByNode = new WeakMap<Node, Map<unknown, ShownChild>>()

/** Finds one Yjs child. A memo has hundreds of comments and thousands of blocks, so each node keeps an index. */
function findShown(
  type: Y.AbstractType<unknown>,
  shared: Y.XmlFragment,
  node: Node,
  binding: ProsemirrorBinding,
): ShownChild | undefined {
  const known = shownByNode.get(node)
  if (known?.has(type)) return known.get(type)
  // After most edits only one child is looked for, the changed one.
  if (!known) {
    const found =
      drawnBlock(type, shared, node, binding) ??
      first(shownChildren(shared, node, binding), ({ child }) => child === type)
    shownByNode.set(node, new Map(found && [[type, found]]))
    return found
  }
  // An unchanged node may have got other Yjs children, as when undo restores a block.
  const children = new Map<unknown, ShownChild>()
  for (const shown of shownChildren(shared, node, binding)) children.set(shown.child, shown)
  shownByNode.set(node, children)
  return children.get(type)
}

/** A block that y-tiptap has drawn or written: it remembers the node. */
function drawnBlock(
  type: Y.AbstractType<unknown>,
  shared: Y.XmlFragment,
  parent: Node,
  { mapping }: ProsemirrorBinding,
): ShownChild | undefined {
  const child = type as Y.XmlElement
  const node = mapping.get(child) as Node
  const index = parent.children.indexOf(node)
  if (index < 0 || shared.get(index) !== child) return
  let from = 0
  for (let before = 0; before < index; before++) from += parent.child(before).nodeSize
  return { child, index, from, to: from + node.nodeSize, node }
}

/** The Yjs children that a ProseMirror node shows, with their offsets in it. Content of types that this build lacks has none. */
function* shownChildren(
  shared: Y.XmlFragment,
  node: Node,
  { invalidContentError }: ProsemirrorBinding,
): Generator<ShownChild> {
  const hidesSome = invalidContentError !== null
  let from = 0
  let next = 0
  let nextFrom = 0
  const children = shared.toArray()
  for (let index = 0; index < children.length; index++) {
    const child = children[index]
    if (child instanceof Y.XmlText) {
      if (hidesSome && !isTextOf(child, node, from)) continue
      const to = from + child.length
      yield { child, index, from, to }
      from = to
      while (next < node.childCount && nextFrom < from) nextFrom += node.child(next++).nodeSize
    } else {
      const block = node.maybeChild(next)
      if (!block || (hidesSome && !isBlockOf(child as Y.XmlElement, block))) continue
      const to = from + block.nodeSize
      yield { child: child as Y.XmlElement, index, from, to, node: block }
      from = to
      nextFrom = to
      next++
    }
  }
}

function isTextOf(text: Y.XmlText, node: Node, from: number): boolean {
  const letters = text.toDelta().map((run: { insert: string }) => run.insert)
  return node.textBetween(from, Math.min(from + text.length, node.content.size)) === letters.join('')
}

function isBlockOf(element: Y.XmlElement, node: Node): boolean {
  return (
    element.nodeName === node.type.name && (element.getAttribute('id') ?? null) === (node.attrs.id ?? null)
  )
}
