import { Node, type ResolvedPos } from '@tiptap/pm/model'
import { type EditorState, TextSelection, type Transaction } from '@tiptap/pm/state'
import type { EditorView } from '@tiptap/pm/view'
import type { ProsemirrorBinding } from '@tiptap/y-tiptap'
import * as Y from 'yjs'
import { findBlock } from '../../editing/yjs/relativePositions.ts'
import { addLetters, addLine, LEAF, type Letter } from './addLetters.ts'
import type { UndoStep } from './insertionsToUndo.ts'
import { writeInStep } from './keepLateText.ts'
import { mergedCell, type Span } from './mergedCell.ts'
import { deletedByServer } from './receiveUpdate.ts'
import { undoManagerOf } from './undoManager.ts'

/** A block that somebody else deleted while the server lacked some of it. */
interface UnsentBlock {
  /** As this user last saw it. */
  node: Node
  letters: OwnLetter[]
  /** The server lacked the block itself. */
  isNew: boolean
  id: Y.ID
}

interface OwnLetter extends Letter {
  /** This user wrote or deleted it: others may lack it or still have it. */
  isOwn: boolean
}

/**
 * Keeps what this user wrote while cut off from the server, in blocks that others moved meanwhile. Yjs can't move: the block
 * was deleted and written anew with the same id, without this text. Returns what ends this.
 */
export function keepUnsentText(binding: ProsemirrorBinding): () => void {
  const { doc: yDoc } = binding
  let before: EditorState | undefined
  let unsent: UnsentBlock[] = []
  /** What went with rows and columns that others deleted. They may undo that. */
  let lost: UnsentBlock[] = []

  /** Yjs frees what a transaction deleted once its observers have run. */
  function collect(transaction: Y.Transaction) {
    const view = binding.prosemirrorView
    if (transaction.local || !view) return
    const deleted = new Map<Y.XmlElement, Node>()
    Y.iterateDeletedStructs(transaction, transaction.deleteSet, item => {
      const type = item instanceof Y.Item && item.content instanceof Y.ContentType && item.content.type
      const node = type && binding.mapping.get(type as Y.XmlElement)
      if (node instanceof Node && node.attrs.id) deleted.set(type as Y.XmlElement, node)
    })
    const known = deleted.size ? deletedByServer(yDoc) : null
    if (!known) return
    before ??= view.state
    for (const [element, node] of deleted) {
      const isNew = !Y.isDeleted(known, element._item!.id) && !isInMovedRow(element, node)
      const letters = node.isTextblock ? lettersOf(element, node, transaction, known) : []
      if (isNew || letters.some(({ isLate, isDeleted }) => isLate || isDeleted))
        unsent.push({ node, letters, isNew, id: element._item!.id })
    }
  }

  function putBack(_yDoc: Y.Doc, transactions: Y.Transaction[]) {
    // While the editor writes a change of its own, y-tiptap misses further ones.
    if (transactions.every(({ local }) => local)) return
    const view = binding.prosemirrorView
    const found = new Map(unsent.map(block => [block.node.attrs.id, block]))
    const { doc, selection } = before ?? {}
    unsent = []
    before = undefined
    if (!view || !(found.size || lost.length)) return
    const { tr } = view.state
    lost = lost.filter(block => !addToCopy(tr, block))
    doc?.descendants((node, pos) => {
      const block = found.get(node.attrs.id)
      const isPlaced = !block || putBackBlock(tr, doc.resolve(pos), block, selection!.head - pos)
      if (!isPlaced && block.letters.length) lost.push(block)
      return !node.isTextblock
    })
    if (tr.docChanged) dispatchInStep(view, tr, [...found.values()])
  }

  /** Undo takes back blocks together with what put them there: merged cells need theirs again. */
  function dispatchInStep(view: EditorView, tr: Transaction, blocks: readonly UnsentBlock[]) {
    const isOf = ({ insertions }: UndoStep) =>
      blocks.some(({ id, isNew }) => isNew && Y.isDeleted(insertions, id))
    const step = undoManagerOf(yDoc).undoStack.findLast(isOf)
    if (!step) return view.dispatch(tr)
    writeInStep(yDoc, step, () => view.dispatch(tr.setMeta('addToHistory', false)))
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
  shown: Node,
  transaction: Y.Transaction,
  known: Y.Transaction['deleteSet'],
): OwnLetter[] {
  const { deleteSet, beforeState } = transaction
  const letters: OwnLetter[] = []
  let offset = 0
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
        const isKnown = Y.isDeleted(known, Y.createID(id.client, id.clock + at))
        const isLate = wasThere && !isKnown
        const node = wasThere ? shown.cut(offset, ++offset).firstChild : null
        const letter = { sign: signs[at], node, isLate, isDeleted: !wasThere && isKnown }
        letters.push({ ...letter, isOwn: isLate || !wasThere })
      }
    }
  }
  collect(block)
  return letters
}

/** Returns whether the block has a place. `caret` is the user's, as an offset from the block's beginning. */
function putBackBlock(tr: Transaction, $old: ResolvedPos, block: UnsentBlock, caret: number): boolean {
  if (addToCopy(tr, block)) return true
  const { node, letters, isNew } = block
  if (!isNew && !letters.some(({ isLate }) => isLate)) return true
  const placeOfOwn = placeOfNew(tr.doc, $old)
  if (!isNew && placeOfOwn !== null) {
    const seen = letters.filter(({ isLate, isOwn }) => isLate || !isOwn)
    const { end, present } = addLine(tr, placeOfOwn, seen, content => node.copy(content))
    if (caret > 0 && caret < node.nodeSize) {
      const behind = seen.slice(caret - 1).filter(letter => present.includes(letter))
      tr.setSelection(TextSelection.near(tr.doc.resolve(end - behind.length)))
    }
    return true
  }
  const place = placeOfOwn ?? endOfMergedCell(tr.doc, $old)
  if (place === null) return false
  tr.insert(place, node)
  if (caret > 0 && caret < node.nodeSize) tr.setSelection(TextSelection.near(tr.doc.resolve(place + caret)))
  return true
}

/** Returns whether there is a block with the same id. */
function addToCopy(tr: Transaction, { node, letters }: UnsentBlock): boolean {
  const present = findBlock(tr.doc, node.attrs.id)
  if (!present) return false
  const { content } = present.node
  const from = content.findDiffStart(node.content)
  if (from === null || !node.isTextblock || !present.node.isTextblock) return true
  if (!isBasedOn(letters, content.textBetween(0, content.size, '', LEAF))) {
    addLetters(tr, present.position + 1, present.node, letters)
    return true
  }
  const end = content.findDiffEnd(node.content)!
  const overlap = Math.max(0, from - Math.min(end.a, end.b))
  const start = present.position + 1
  tr.replace(start + from, start + end.a + overlap, node.slice(from, end.b + overlap))
  return true
}

/** Whether the cell of a new column went with its row alone. The mover adds the column there, too: `repeatCellChanges`. */
function isInMovedRow({ parent }: Y.XmlElement, { type }: Node): boolean {
  return /cell/.test(type.spec.tableRole) && !parent?.parent?._item?.deleted
}

/** Whether a text holds nothing but what this user saw or had deleted, and lacks only what the user wrote. */
function isBasedOn(letters: readonly OwnLetter[], text: string): boolean {
  let places = new Set([0])
  for (const { sign, isOwn } of letters) {
    const next = new Set(isOwn ? places : [])
    for (const place of places) if (text[place] === sign) next.add(place + 1)
    places = next
  }
  return places.has(text.length)
}

/** Where a block belongs that others lack: behind the one that it stood behind, or first in what is left around it. */
function placeOfNew(doc: Node, $old: ResolvedPos): number | null {
  for (let depth = $old.depth; depth >= 0; depth--) {
    const parent = $old.node(depth)
    const isInTable = parent.type.spec.tableRole === 'table' || parent.type.spec.tableRole === 'row'
    if (isInTable && depth < $old.depth) return null
    for (let index = $old.index(depth) - 1; index >= 0; index--) {
      let before = parent.child(index)
      // Items of lists have no id.
      while (!before.attrs.id && before.lastChild) before = before.lastChild
      const sibling = before.attrs.id ? findBlock(doc, before.attrs.id) : null
      if (sibling) return sibling.position + sibling.node.nodeSize
    }
    const around = parent.attrs.id ? findBlock(doc, parent.attrs.id) : null
    if (around) return around.position + 1
    if (isInTable) return null
  }
  return 0
}

/** Merging leaves out the cells that are empty where somebody merges. */
function endOfMergedCell(doc: Node, $old: ResolvedPos): number | null {
  const spanOf = (id: string) => (findBlock(doc, id)?.node.attrs as Span | undefined) ?? null
  const cell = findBlock(doc, mergedCell($old, spanOf) ?? '')
  return cell && cell.position + cell.node.nodeSize - 1
}
