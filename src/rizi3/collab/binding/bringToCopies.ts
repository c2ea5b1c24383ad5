import type { Node } from '@tiptap/pm/model'
import type { Transaction } from '@tiptap/pm/state'
import type { ProsemirrorBinding } from '@tiptap/y-tiptap'
import * as Y from 'yjs'
import { findBlock } from '../../editing/yjs/relativePositions.ts'
import { bringToCopy, lateLineOf } from './bringToCopy.ts'
import { type DeletedBlock, type Reading, readBlocks } from './deletedBlocks.ts'
import { LEAF, type Letter } from './findLetters.ts'
import { isLine } from './insertionsToUndo.ts'
import { deletedByServer, isBeforeAnswer } from './receiveUpdate.ts'
import { withEmptied } from './removeTwins.ts'
import { childrenOf, elementOf, itemsOf, typeOf } from './sharedItems.ts'

/** By then, everybody who is connected has heard of a change, even where a link hangs or the user composes a word, in ms. */
const UNDER_WAY = 10_000
/** Whoever deletes a line later than this has seen it, in ms. */
const UNSEEN = 300

interface OwnChange {
  time: number
  /** The Yjs clock before it. */
  clock: number
}

/**
 * Brings what people write in a block into its copy. Yjs can't move: whoever moves, converts, joins or deletes a block deletes
 * it, and writes it anew with the same id, but without what is still on its way. The page on which that was written adds it.
 * After working offline, a page adds to its own copies what it hears of their old blocks, before it sends them. Returns what
 * ends this.
 */
export function bringToCopies(binding: ProsemirrorBinding): () => void {
  const { doc: yDoc, type: memo } = binding
  let latest: OwnChange[] = []
  let late: DeletedBlock[] = []
  /** What was late in blocks that others deleted. They may undo that. */
  let lost: DeletedBlock[] = []
  let before: Node | undefined
  let isOwn = true

  function read(transaction: Y.Transaction) {
    const { local, beforeState, deleteSet } = transaction
    latest = latest.filter(({ time }) => time > Date.now() - UNDER_WAY)
    const clock = beforeState.get(yDoc.clientID) ?? 0
    if (local) return void latest.push({ time: Date.now(), clock })
    const deleted = deletedByServer(yDoc)
    if (!deleted || !binding.prosemirrorView) return

    const isNew = ({ client, clock }: Y.ID) => clock >= (beforeState.get(client) ?? 0)
    const isUnderWay = ({ client, clock }: Y.ID) =>
      client === yDoc.clientID && clock >= (latest[0]?.clock ?? Infinity)
    const unseen = latest.find(({ time }) => time > Date.now() - UNSEEN)?.clock ?? Infinity
    /** Where a line was split, the texts behind a mention went, and nothing new came: they stand in the next line. */
    const isReplaced = (type: Y.XmlFragment | Y.XmlText) => {
      if (!(type instanceof Y.XmlText) || !type._item!.deleted) return type._item?.deleted === true
      const line = type._item!.parent as Y.XmlElement
      const texts = childrenOf(line).flatMap(child => childrenOf(typeOf(child)!))
      return line._item!.deleted || texts.some(({ id }) => isNew(id))
    }
    /** A new line in a new list item went with that, and not with the list. */
    const placeOf = (item: Y.Item): Y.XmlElement => {
      const parent = item.parent as Y.XmlElement
      const around = elementOf(item) && parent._item
      return around && isUnderWay(around.id) && !isLine(around) ? placeOf(around) : parent
    }
    const byOthers: Reading = {
      isThere: ({ id, deleted }) => !isNew(id) && (!deleted || Y.isDeleted(deleteSet, id)),
      // The server's update names what is in a deleted block, too, whether or not its sender knew it.
      isLate: (id, item) =>
        item.deleted && (!Y.isDeleted(deleted, id) || (isUnderWay(id) && isReplaced(placeOf(item)))),
      isMissing: id => !Y.isDeleted(deleted, id),
      isUnseen: id => !Y.isDeleted(deleted, id) || (id.client === yDoc.clientID && id.clock >= unseen),
      wasDeleted: ({ id }) => !isNew(id),
    }
    const byThisUser: Reading = {
      isThere: ({ id }) => !Y.isDeleted(deleted, id),
      isLate: isNew,
      isMissing: isNew,
      isUnseen: isNew,
      wasDeleted: ({ id }) => !isNew(id),
    }
    const readings = new Map<Y.XmlElement, Reading>()
    Y.iterateDeletedStructs(transaction, deleteSet, item => {
      if (!(item instanceof Y.Item)) return
      const element = elementOf(item)
      // Where a mention goes, the texts before and behind it become one, and the line is its own copy.
      const replaced = element ?? (item.content instanceof Y.ContentType ? blockAround(item) : null)
      if (replaced && !isNew(item.id) && binding.mapping.has(replaced)) readings.set(replaced, byOthers)
      // Later, whoever wrote it hears of the copy, and adds it there.
      if (!isBeforeAnswer(yDoc) || !isNew(item.id) || Y.isDeleted(deleted, item.id)) return
      const block = blockAround(item)
      readings.set(block, byThisUser)
      if (element) readings.set(element, byThisUser)
      isOwn = false
    })
    if (!readings.size) return
    before ??= binding.prosemirrorView.state.doc
    late.push(...readBlocks(binding, itemsOf(memo as Y.XmlElement), block => readings.get(block)))
  }

  function bring(_yDoc: Y.Doc, transactions: Y.Transaction[]) {
    // While the editor writes a change of its own, y-tiptap misses further ones.
    if (transactions.every(({ local }) => local)) return
    const view = binding.prosemirrorView
    const blocks = late
    const doc = before
    const isOfThisUser = isOwn
    late = []
    before = undefined
    isOwn = true
    if (!view || !(blocks.length || lost.length)) return
    const { tr } = view.state
    lost = lost.filter(block => !findBlock(tr.doc, block.id) || !bringToCopy(tr, takeLine(tr, block), tr.doc))
    // Undo may take back letters. Whole blocks may have moved there, and their old places can be gone.
    const addToHistory = isOfThisUser && !tr.docChanged && blocks.every(({ node }) => !node)
    for (const block of blocks)
      if (!bringToCopy(tr, block, doc!) && !block.node && isOfThisUser)
        lost.push({ ...block, selection: null })
    if (tr.docChanged || tr.selectionSet) view.dispatch(tr.setMeta('addToHistory', addToHistory))
  }

  yDoc.on('beforeObserverCalls', read)
  yDoc.on('afterAllTransactions', bring)
  return () => {
    yDoc.off('beforeObserverCalls', read)
    yDoc.off('afterAllTransactions', bring)
  }
}

/** Takes the line away that was made for what was late in a deleted block: what it holds by now is late in its place. */
function takeLine(tr: Transaction, block: DeletedBlock): DeletedBlock {
  const line = findBlock(tr.doc, lateLineOf(block.id))
  const start = block.letters.findIndex(({ isUnseen }) => isUnseen)
  if (!line || start < 0) return block
  const { position, node } = line
  const [before, behind] = [block.letters.slice(0, start), block.letters.slice(start)]
  const late = behind.filter(({ isUnseen }) => isUnseen)
  const written = [...node.textBetween(0, node.content.size, '', LEAF).split('').entries()].map(
    ([at, sign]): Letter => ({
      ...late[0],
      sign,
      node: node.content.cut(at, at + 1).firstChild!,
      isMissing: late[at]?.sign !== sign || late[at].isMissing,
    }),
  )
  const { anchor, head, $head } = tr.selection
  const offset = before.filter(({ isDeleted }) => !isDeleted).length - position - 1
  const selection = $head.parent === node ? { anchor: anchor + offset, head: head + offset } : null
  const { from, to } = withEmptied(tr.doc, position, position + node.nodeSize)
  tr.delete(from, to)
  return {
    ...block,
    selection,
    letters: [...before, ...written, ...behind.filter(({ isUnseen }) => !isUnseen)],
  }
}

function blockAround({ parent }: Y.Item): Y.XmlElement {
  return parent instanceof Y.XmlElement ? parent : blockAround((parent as Y.XmlText)._item!)
}
