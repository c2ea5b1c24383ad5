import type { Transaction } from '@tiptap/pm/state'
import type { ProsemirrorBinding } from '@tiptap/y-tiptap'
import * as Y from 'yjs'
import { getOrAdd } from '../../../common/getOrAdd.ts'
import { findBlock } from '../../editing/yjs/relativePositions.ts'
import { addLetters, LEAF, type Letter } from './addLetters.ts'
import { deletedByServer } from './receiveUpdate.ts'

/** Below it, there are too few client ids to take one at random. */
const SMALL_ID = 2 ** 20

interface LateBlock {
  element: Y.XmlElement
  letters: Letter[]
  writer: number
}

/**
 * Keeps what others wrote in a block before they heard that this user had moved it. Yjs can't move: their letters arrive in
 * the deleted block, and this puts them into the one with the same id. Returns what ends this.
 */
export function keepLateText(binding: ProsemirrorBinding): () => void {
  const { doc: yDoc } = binding
  let late: LateBlock[] = []
  let earlyId = yDoc.clientID

  /**
   * Keeps what Yjs would free once its observers have run: what this page deleted, and what arrives in that. Letters that come
   * later need it to find their place.
   */
  function collect(transaction: Y.Transaction) {
    const { local, deleteSet } = transaction
    let items: Y.Item[] = []
    Y.iterateDeletedStructs(transaction, deleteSet, item => {
      if (!(item instanceof Y.Item) || item.content instanceof Y.ContentDeleted) return
      if (local || isLate(item, transaction)) items.push(item)
    })
    const deleted = !local && items.length ? deletedByServer(yDoc) : null
    if (deleted) items = items.filter(item => !isWithin(deleted, item))
    if (local || deleted) for (const item of items) item.keep = true
    if (!deleted) return
    const blocks = new Map<Y.XmlElement, number[]>()
    for (const { content, parent, id } of items) {
      const block = (parent as Y.XmlText).parent
      if (content instanceof Y.ContentString && block instanceof Y.XmlElement && block._item!.deleted)
        getOrAdd(blocks, block, () => []).push(id.client)
    }
    for (const [element, writers] of blocks) {
      const letters = lettersOf(element, transaction, deleted, isCopy(element, transaction))
      if (letters.some(({ sign, isLate }) => isLate && sign !== LEAF))
        late.push({ element, letters, writer: Math.min(...writers) })
    }
  }

  /** Whether a block has just arrived that this page moved before: somebody else moved it, too. */
  function isCopy({ _item }: Y.XmlElement, transaction: Y.Transaction): boolean {
    const shown = binding.prosemirrorView?.state.doc
    return Boolean(shown && isLate(_item!, transaction) && findBlock(shown, idOf(_item) ?? ''))
  }

  function putBack(_yDoc: Y.Doc, transactions: Y.Transaction[]) {
    // While the editor writes a change of its own, y-tiptap misses further ones.
    if (transactions.every(({ local }) => local)) return
    const blocks = late
    late = []
    const view = binding.prosemirrorView
    if (!view || !blocks.length) return
    const { tr } = view.state
    for (const { element, letters } of blocks) {
      const present = findBlock(tr.doc, idOf(element._item) ?? '')
      if (present) addLetters(tr, present.position + 1, present.node, letters)
      else addBlock(tr, element, letters)
    }
    if (!tr.docChanged) return
    const writer = Math.min(...blocks.map(block => block.writer))
    writeBefore(writer, () => view.dispatch(tr.setMeta('addToHistory', false)))
  }

  /**
   * The writer's page puts the letters behind these into the same place at the same time. What two clients insert in one
   * place stands in the order of their ids.
   */
  function writeBefore(writer: number, write: () => void) {
    const own = yDoc.clientID
    if (earlyId > writer && writer > SMALL_ID) earlyId = Math.floor(Math.random() * writer)
    if (own > writer) yDoc.clientID = earlyId
    try {
      write()
    } finally {
      yDoc.clientID = own
    }
  }

  yDoc.on('beforeObserverCalls', collect)
  yDoc.on('afterAllTransactions', putBack)
  return () => {
    yDoc.off('beforeObserverCalls', collect)
    yDoc.off('afterAllTransactions', putBack)
  }
}

function isLate({ id }: Y.Item, { beforeState }: Y.Transaction): boolean {
  return id.clock >= (beforeState.get(id.client) ?? 0)
}

function isWithin(deleted: Y.Transaction['deleteSet'], { id, lastId }: Y.Item): boolean {
  return Y.isDeleted(deleted, id) && Y.isDeleted(deleted, lastId)
}

function idOf(item: Y.Item | null): string | undefined {
  const element = item?.content instanceof Y.ContentType ? (item.content.type as Y.XmlElement) : null
  return element?._map.get('id')?.content.getContent()[0]
}

function lettersOf(
  block: Y.XmlElement,
  transaction: Y.Transaction,
  deleted: Y.Transaction['deleteSet'],
  isCopy: boolean,
): Letter[] {
  const letters: Letter[] = []
  const add = (item: Y.Item, signs: string) => {
    // The copy's first text is that of the moved block.
    const isTyped = !isCopy || item.id.client !== block._item!.id.client
    for (let at = 0; at < signs.length; at++) {
      const isDeleted = Y.isDeleted(deleted, Y.createID(item.id.client, item.id.clock + at))
      const letter = { sign: signs[at], isLate: isTyped && isLate(item, transaction), isDeleted }
      if (!(letter.isLate && isDeleted)) letters.push(letter)
    }
  }
  for (let child = block._start; child; child = child.right) {
    const type = child.content instanceof Y.ContentType ? child.content.type : null
    if (type instanceof Y.XmlElement) add(child, LEAF)
    for (let item = type instanceof Y.XmlText ? type._start : null; item; item = item.right)
      if (item.content instanceof Y.ContentString) add(item, item.content.str)
  }
  return letters
}

/** Adds a new block of somebody else behind the one that it stood behind, or first in the same parent. */
function addBlock(tr: Transaction, { _item, _map, nodeName }: Y.XmlElement, letters: readonly Letter[]) {
  const attrs = Object.fromEntries([..._map].map(([name, { content }]) => [name, content.getContent()[0]]))
  const text = letters.map(({ sign }) => (sign === LEAF ? '' : sign)).join('')
  const node = tr.doc.type.schema.nodes[nodeName].create(attrs, tr.doc.type.schema.text(text))
  for (let item = _item!.left; item; item = item.left) {
    const sibling = findBlock(tr.doc, idOf(item) ?? '')
    if (sibling) return void tr.insert(sibling.position + sibling.node.nodeSize, node)
  }
  const parent = findBlock(tr.doc, idOf((_item!.parent as Y.XmlElement)._item) ?? '')
  if (parent) tr.insert(parent.position + 1, node)
}
