import type { Node } from '@tiptap/pm/model'
import type { ProsemirrorBinding } from '@tiptap/y-tiptap'
import * as Y from 'yjs'
import { bringToCopy } from './bringToCopy.ts'
import { type Reading, readBlocks } from './deletedBlocks.ts'
import { addedBlocks, childrenOf, elementOf, idOf } from './sharedItems.ts'

const ALL: Reading = {
  isThere: ({ deleted }) => !deleted,
  isLate: () => true,
  isMissing: () => false,
  isUnseen: () => true,
  wasDeleted: () => false,
}

/**
 * Keeps what two people move or convert at the same moment from standing twice. Yjs can't move: each page writes the block
 * anew, with the same id. The page with the greater client id deletes its own when it hears of the other, and adds there what
 * that lacks. Returns what ends this.
 */
export function removeTwins(binding: ProsemirrorBinding): () => void {
  const { doc: yDoc, type: memo, mapping } = binding
  let added = new Set<string>()
  /** The ids that this page took from a block: only that can be there as a copy. Others may have given a new one the same id. */
  const replaced = new Set<unknown>()

  function collect(transaction: Y.Transaction) {
    if (!transaction.local) for (const item of addedBlocks(transaction)) added.add(idOf(item)!)
    else
      Y.iterateDeletedStructs(transaction, transaction.deleteSet, item => {
        if (item instanceof Y.Item && item.parentSub) replaced.add(item.content.getContent()[0])
      })
  }

  function remove(_yDoc: Y.Doc, transactions: Y.Transaction[]) {
    // While the editor writes a change of its own, y-tiptap misses further ones.
    if (transactions.every(({ local }) => local) || !added.size) return
    const ids = new Set([...added].filter(id => replaced.has(id)))
    added = new Set()
    const view = binding.prosemirrorView
    if (!view || !ids.size) return
    const twins = twinsIn(memo as Y.XmlElement, ids)
    if (!twins.length) return
    const { tr } = view.state
    const blocks = readBlocks(
      binding,
      twins.map(({ _item }) => _item!),
      () => ALL,
    )
    const nodes = new Set(twins.map(twin => mapping.get(twin)))
    const places: number[] = []
    tr.doc.descendants((node, position) => {
      if (nodes.has(node)) places.unshift(position)
      return !nodes.has(node)
    })
    for (const place of places) {
      const { from, to } = withEmptied(tr.doc, place, place + tr.doc.nodeAt(place)!.nodeSize)
      tr.delete(from, to)
    }
    for (const block of blocks) bringToCopy(tr, block, view.state.doc)
    if (tr.docChanged) view.dispatch(tr.setMeta('addToHistory', false))
  }

  yDoc.on('beforeObserverCalls', collect)
  yDoc.on('afterAllTransactions', remove)
  return () => {
    yDoc.off('beforeObserverCalls', collect)
    yDoc.off('afterAllTransactions', remove)
  }
}

/** The outermost blocks that this page has written, and of which another page has written a copy that goes before them. */
function twinsIn(memo: Y.XmlElement, ids: ReadonlySet<string>): Y.XmlElement[] {
  const first = new Map<string, number>()
  const visit = (parent: Y.XmlElement, act: (item: Y.Item) => boolean) => {
    for (const item of childrenOf(parent)) {
      const element = elementOf(item)
      if (element && act(item)) visit(element, act)
    }
  }
  visit(memo, item => {
    const id = idOf(item)
    if (id && ids.has(id)) first.set(id, Math.min(item.id.client, first.get(id) ?? Infinity))
    return true
  })
  const twins: Y.XmlElement[] = []
  visit(memo, item => {
    const isTwin =
      item.id.client > (first.get(idOf(item)!) ?? Infinity) && item.id.client === memo.doc!.clientID
    if (isTwin) twins.push(elementOf(item)!)
    return !isTwin
  })
  return twins
}

/** The list, quote or columns that hold nothing else go, too. A table keeps its cells. */
export function withEmptied(doc: Node, from: number, to: number): { from: number; to: number } {
  const $from = doc.resolve(from)
  const isAlone = $from.depth > 0 && $from.parent.childCount === 1 && !$from.parent.type.spec.tableRole
  return isAlone ? withEmptied(doc, $from.before(), $from.after()) : { from, to }
}
