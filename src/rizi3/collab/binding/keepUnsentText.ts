import { Node, type ResolvedPos } from '@tiptap/pm/model'
import type { Transaction } from '@tiptap/pm/state'
import type { ProsemirrorBinding } from '@tiptap/y-tiptap'
import * as Y from 'yjs'
import { findBlock } from '../../editing/yjs/relativePositions.ts'

const updates = new WeakMap<Y.Doc, Uint8Array>()

/** Applies an update of the server. Meanwhile `keepUnsentText` reads in it what the server knew. */
export function receiveUpdate(yDoc: Y.Doc, update: Uint8Array, apply: () => void) {
  updates.set(yDoc, update)
  try {
    apply()
  } finally {
    updates.delete(yDoc)
  }
}

/** A block that somebody else deleted while the server lacked some of it. */
interface UnsentBlock {
  /** As this user last saw it. */
  node: Node
  letters: Letter[]
  /** The server lacked the block itself. */
  isNew: boolean
}

interface Letter {
  sign: string
  isUnsent: boolean
  /** This user wrote or deleted it: others may lack it or still have it. */
  isOwn: boolean
}

/**
 * Keeps what this user wrote while cut off from the server, in blocks that others moved meanwhile. Yjs can't move: the block
 * was deleted and written anew with the same id, without this text. If others have changed the new one, too, this user's
 * version comes below it. Returns what ends this.
 */
export function keepUnsentText(binding: ProsemirrorBinding): () => void {
  const { doc: yDoc } = binding
  let before: Node | undefined
  let unsent: UnsentBlock[] = []

  /** Yjs frees what a transaction deleted once its observers have run. */
  function collect(transaction: Y.Transaction) {
    const update = updates.get(yDoc)
    const view = binding.prosemirrorView
    if (transaction.local || !update || !view) return
    const deleted = new Map<Y.XmlElement, Node>()
    Y.iterateDeletedStructs(transaction, transaction.deleteSet, item => {
      const type = item instanceof Y.Item && item.content instanceof Y.ContentType && item.content.type
      const node = type && binding.mapping.get(type as Y.XmlElement)
      if (node instanceof Node && node.attrs.id) deleted.set(type as Y.XmlElement, node)
    })
    if (!deleted.size) return
    before ??= view.state.doc
    const { ds } = Y.decodeUpdate(update)
    for (const [element, node] of deleted) {
      const isNew = !Y.isDeleted(ds, element._item!.id)
      const letters = node.isTextblock ? lettersOf(element, transaction, ds) : []
      if (isNew || letters.some(({ isUnsent }) => isUnsent)) unsent.push({ node, letters, isNew })
    }
  }

  function putBack() {
    const view = binding.prosemirrorView
    const found = new Map(unsent.map(block => [block.node.attrs.id, block]))
    unsent = []
    if (view && before && found.size) {
      const { tr } = view.state
      before.descendants((node, pos) => {
        const block = found.get(node.attrs.id)
        if (block) putBackBlock(tr, before!.resolve(pos), block)
        return !node.isTextblock
      })
      if (tr.docChanged) view.dispatch(tr)
    }
    before = undefined
  }

  yDoc.on('beforeObserverCalls', collect)
  yDoc.on('afterAllTransactions', putBack)
  return () => {
    yDoc.off('beforeObserverCalls', collect)
    yDoc.off('afterAllTransactions', putBack)
  }
}

/** The letters of a block deleted by this transaction, and those that this user had deleted: the undo manager keeps them. */
function lettersOf(
  block: Y.XmlElement,
  transaction: Y.Transaction,
  known: Y.Transaction['deleteSet'],
): Letter[] {
  const { doc, deleteSet, beforeState } = transaction
  const letters: Letter[] = []
  const collect = (type: Y.XmlElement | Y.XmlText) => {
    for (let item = type._start; item; item = item.right) {
      const { content, id } = item
      const wasThere = Y.isDeleted(deleteSet, id)
      if (id.clock >= (beforeState.get(id.client) ?? 0)) continue
      if (content instanceof Y.ContentType && content.type instanceof Y.XmlText) {
        if (wasThere) collect(content.type)
        continue
      }
      const isLeaf = wasThere && content.isCountable()
      const signs = content instanceof Y.ContentString ? content.str : isLeaf ? LEAF : ''
      for (let at = 0; at < signs.length; at++) {
        const isUnsent = wasThere && !Y.isDeleted(known, Y.createID(id.client, id.clock + at))
        const isOwn = isUnsent || !wasThere || id.client === doc.clientID
        letters.push({ sign: signs[at], isUnsent, isOwn })
      }
    }
  }
  collect(block)
  return letters
}

/** Stands for a mention or another inline node. */
const LEAF = '\uFFFC'

function putBackBlock(tr: Transaction, $old: ResolvedPos, { node, letters, isNew }: UnsentBlock) {
  const present = findBlock(tr.doc, node.attrs.id)
  if (!present) {
    if (isNew) insertNew(tr, $old, node)
    return
  }
  const { content } = present.node
  const from = content.findDiffStart(node.content)
  if (from === null || !node.isTextblock || !present.node.isTextblock) return
  if (!isBasedOn(letters, content.textBetween(0, content.size, '', LEAF))) {
    const below = present.position + present.node.nodeSize
    tr.insert(below, node.type.create({ ...node.attrs, id: null }, node.content))
    return
  }
  const end = content.findDiffEnd(node.content)!
  const overlap = Math.max(0, from - Math.min(end.a, end.b))
  const start = present.position + 1
  tr.replace(start + from, start + end.a + overlap, node.slice(from, end.b + overlap))
}

/** Whether a text holds nothing but what this user saw or had deleted, and lacks only what the user wrote. */
function isBasedOn(letters: readonly Letter[], text: string): boolean {
  let places = new Set([0])
  for (const { sign, isOwn } of letters) {
    const next = new Set(isOwn ? places : [])
    for (const place of places) if (text[place] === sign) next.add(place + 1)
    places = next
  }
  return places.has(text.length)
}

/** Puts a block that only this user had behind the one that it stood behind, or first in the same parent. */
function insertNew(tr: Transaction, $old: ResolvedPos, node: Node) {
  const { parent } = $old
  if (parent.type.spec.tableRole === 'table' || parent.type.spec.tableRole === 'row') return
  const find = ({ attrs }: Node) => (attrs.id ? findBlock(tr.doc, attrs.id) : null)
  for (let index = $old.index() - 1; index >= 0; index--) {
    const sibling = find(parent.child(index))
    if (sibling) return void tr.insert(sibling.position + sibling.node.nodeSize, node)
  }
  const around = find(parent)
  if (around) tr.insert(around.position + 1, node)
}
