import type { Attrs, Mark, Node, Schema } from '@tiptap/pm/model'
import type { Transaction } from '@tiptap/pm/state'
import type { EditorView } from '@tiptap/pm/view'
import type { ProsemirrorBinding } from '@tiptap/y-tiptap'
import * as Y from 'yjs'
import { getOrAdd } from '../../../common/getOrAdd.ts'
import { findBlock } from '../../editing/yjs/relativePositions.ts'
import { addLetters, addLine, LEAF, type Letter } from './addLetters.ts'
import type { UndoStep } from './insertionsToUndo.ts'
import { keepDeleted } from './keepDeleted.ts'
import { markName } from './markName.ts'
import { deletedByServer } from './receiveUpdate.ts'
import { addIds, attributesOf, deleteSetOf, elementOf, elementsIn, idOf } from './sharedItems.ts'
import { undoManagerOf } from './undoManager.ts'
import { withClientId } from './withClientId.ts'

/** Below it, there are too few client ids to take one at random. */
const SMALL_ID = 2 ** 20

interface Late {
  element: Y.XmlElement
  /** All that arrived with it. */
  items: readonly Y.Item[]
  writer: number
}

/** Something new that is no line of text: a row or cell of a table, an item of a list, a picture. */
interface LateElement extends Late {
  createNode: () => Node | null
}

interface LateBlock extends Late {
  letters: Letter[]
}

/**
 * Keeps what others wrote in a block before they heard that this user had moved it. Yjs can't move: their letters arrive in
 * the deleted block, and this puts them into the one with the same id. Returns what ends this.
 */
export function keepLateText(binding: ProsemirrorBinding): () => void {
  const { doc: yDoc } = binding
  let late: LateBlock[] = []
  let lateElements: LateElement[] = []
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
    if (local || deleted) for (const item of items) keepDeleted(item)
    const schema = binding.prosemirrorView?.state.schema
    if (!deleted || !schema) return
    const elements = items.map(elementOf).filter(element => element !== null)
    const present = new Set<unknown>()
    if (elements.length) addIds(binding.type, present)
    /** Whether a block has just arrived that stands elsewhere, too: this page had moved it before. */
    const isCopy = ({ _item }: Y.XmlElement) => isLate(_item!, transaction) && present.has(idOf(_item))
    const holdsCopy = (element: Y.XmlElement): boolean =>
      isCopy(element) || elementsIn(element).some(holdsCopy)
    /** Whether something is no line of text, and neither moved nor holds a block that did. */
    const isNew = (element: Y.XmlElement) => {
      const type = schema.nodes[element.nodeName]
      return type?.isBlock && !type.inlineContent && !holdsCopy(element)
    }
    const added = new Set<unknown>(elements.filter(isNew))
    for (const item of items) {
      const element = elementOf(item)
      if (!element || !added.has(element) || added.has(element.parent)) continue
      const createNode = () => nodeOf(element, schema, transaction, deleted)
      lateElements.push({ element, items, createNode, writer: item.id.client })
    }
    const blocks = new Map<Y.XmlElement, number[]>()
    for (const { content, parent, id } of items) {
      const block = (parent as Y.XmlText).parent
      if (added.has(block?.parent)) continue
      if (content instanceof Y.ContentString && block instanceof Y.XmlElement && block._item!.deleted)
        getOrAdd(blocks, block, () => []).push(id.client)
    }
    for (const [element, writers] of blocks) {
      const letters = lettersOf(element, schema, transaction, deleted, isCopy(element))
      if (letters.some(({ node, isLate }) => isLate && node))
        late.push({ element, items, letters, writer: Math.min(...writers) })
    }
  }

  function putBack(_yDoc: Y.Doc, transactions: Y.Transaction[]) {
    // While the editor writes a change of its own, y-tiptap misses further ones.
    if (transactions.every(({ local }) => local)) return
    const blocks = late
    const elements = lateElements
    late = []
    lateElements = []
    const view = binding.prosemirrorView
    if (!view || !(blocks.length || elements.length)) return
    const { tr } = view.state
    const leftOut: Pick<LateBlock, 'element' | 'letters'>[] = []
    for (const { element, items, createNode } of elements) {
      const place = placeOf(tr.doc, element._item!)
      const node = place === null ? null : createNode()
      if (node) tr.insert(place!, node)
      else leaveToUndo(yDoc, element, items)
    }
    for (const { element, items, letters } of blocks) {
      const present = findBlock(tr.doc, idOf(element._item) ?? '')
      if (present) addLetters(tr, present.position + 1, present.node, letters)
      else if (!addBlock(tr, element, letters)) {
        leaveToUndo(yDoc, element, items)
        leftOut.push({ element, letters })
      }
    }
    if (tr.docChanged) {
      const writer = Math.min(...[...elements, ...blocks].map(each => each.writer))
      writeBefore(writer, () => view.dispatch(tr.setMeta('addToHistory', false)))
    }
    for (const { element, letters } of leftOut) addToMergedCell(view, element, letters)
  }

  /** Merging leaves out empty cells. Undoing it takes these letters back to their own cell. */
  function addToMergedCell(view: EditorView, element: Y.XmlElement, letters: readonly Letter[]) {
    const { _item } = element.parent as Y.XmlElement
    const step =
      _item && undoManagerOf(yDoc).undoStack.find(({ deletions }) => Y.isDeleted(deletions, _item.id))
    const cell = step && findBlock(view.state.doc, mergedInStep(yDoc, step) ?? '')
    if (!cell) return
    const { tr } = view.state
    const line = createLine(tr.doc.type.schema, element, letters)
    writeInStep(yDoc, step, () =>
      view.dispatch(tr.insert(cell.position + cell.node.nodeSize - 1, line).setMeta('addToHistory', false)),
    )
  }

  /** The writer's page puts the letters behind these into the same place at the same time. */
  function writeBefore(writer: number, write: () => void) {
    const own = yDoc.clientID
    if (earlyId > writer && writer > SMALL_ID) earlyId = Math.floor(Math.random() * writer)
    withClientId(yDoc, own > writer ? earlyId : own, write)
  }

  yDoc.on('beforeObserverCalls', collect)
  yDoc.on('afterAllTransactions', putBack)
  return () => {
    yDoc.off('beforeObserverCalls', collect)
    yDoc.off('afterAllTransactions', putBack)
  }
}

/** Makes what is written a part of an earlier undo step. */
export function writeInStep(yDoc: Y.Doc, step: UndoStep, write: () => void) {
  const { store, clientID } = yDoc
  const clock = Y.getState(store, clientID)
  write()
  const written = { id: Y.createID(clientID, clock), length: Y.getState(store, clientID) - clock }
  step.insertions = Y.mergeDeleteSets([step.insertions, deleteSetOf([written])])
}

function isLate({ id }: Y.Item, { beforeState }: Y.Transaction): boolean {
  return id.clock >= (beforeState.get(id.client) ?? 0)
}

function isWithin(deleted: Y.Transaction['deleteSet'], { id, lastId }: Y.Item): boolean {
  return Y.isDeleted(deleted, id) && Y.isDeleted(deleted, lastId)
}

function lettersOf(
  block: Y.XmlElement,
  schema: Schema,
  transaction: Y.Transaction,
  deleted: Y.Transaction['deleteSet'],
  isCopy: boolean,
): Letter[] {
  const letters: Letter[] = []
  const add = (item: Y.Item, signs: string, createNode: (sign: string) => Node | undefined) => {
    // The copy's first text is that of the moved block.
    const isTyped = !isCopy || item.id.client !== block._item!.id.client
    for (let at = 0; at < signs.length; at++) {
      const isDeleted = Y.isDeleted(deleted, Y.createID(item.id.client, item.id.clock + at))
      const sign = signs[at]
      const letter = { sign, node: createNode(sign), isLate: isTyped && isLate(item, transaction), isDeleted }
      if (!(letter.isLate && isDeleted)) letters.push(letter)
    }
  }
  for (let child = block._start; child; child = child.right) {
    const type = child.content instanceof Y.ContentType ? child.content.type : null
    if (type instanceof Y.XmlElement)
      add(child, LEAF, () => schema.nodes[type.nodeName]?.createAndFill(attributesOf(type._map)) ?? undefined)
    const marks = new Map<string, Mark>()
    for (let item = type instanceof Y.XmlText ? type._start : null; item; item = item.right) {
      const { content, id } = item
      if (content instanceof Y.ContentString)
        add(item, content.str, sign => schema.text(sign, [...marks.values()]))
      if (!(content instanceof Y.ContentFormat) || Y.isDeleted(deleted, id)) continue
      const mark = content.value && schema.marks[markName(content.key)]?.create(content.value as Attrs)
      if (mark) marks.set(content.key, mark)
      else marks.delete(content.key)
    }
  }
  return letters
}

/** What somebody added to an element that this page had deleted. */
function nodeOf(
  element: Y.XmlElement,
  schema: Schema,
  transaction: Y.Transaction,
  deleted: Y.Transaction['deleteSet'],
): Node | null {
  const type = schema.nodes[element.nodeName]
  const content = type?.inlineContent
    ? lettersOf(element, schema, transaction, deleted, false).map(({ node }) => node)
    : elementsIn(element)
        .filter(({ _item }) => !Y.isDeleted(deleted, _item!.id))
        .map(child => nodeOf(child, schema, transaction, deleted))
  return type?.createAndFill(attributesOf(element._map), content.filter(node => node) as Node[]) ?? null
}

/** Adds what somebody else wrote in a block that is gone. Returns whether it has a place. */
function addBlock(
  tr: Transaction,
  { _item, _map, nodeName }: Y.XmlElement,
  letters: readonly Letter[],
): boolean {
  const place = placeOf(tr.doc, _item!)
  if (place === null) return false
  const { nodes } = tr.doc.type.schema
  addLine(tr, place, letters, content => nodes[nodeName].create(attributesOf(_map), content))
  return true
}

/** A line of those letters that are late. */
function createLine({ nodes }: Schema, { nodeName, _map }: Y.XmlElement, letters: readonly Letter[]): Node {
  const late = letters.flatMap(({ node, isLate }) => (isLate && node) || [])
  return nodes[nodeName].create(attributesOf(_map), late)
}

/** The id of the cell that a step made larger by merging others into it. */
function mergedInStep(yDoc: Y.Doc, { insertions }: UndoStep): string | undefined {
  let id: string | undefined
  const spanOf = (item: Y.Item | null) => Number(item?.content.getContent()[0] ?? 1)
  yDoc.transact(transaction =>
    Y.iterateDeletedStructs(transaction, insertions, item => {
      if (!(item instanceof Y.Item) || !/^(col|row)span$/.test(item.parentSub ?? '')) return
      if (spanOf(item) > spanOf(item.left)) id = idOf((item.parent as Y.XmlElement)._item)
    }),
  )
  return id
}

/** What somebody else wrote in a row or column that this user deleted comes back when the user undoes that. */
function leaveToUndo(yDoc: Y.Doc, element: Y.XmlElement, items: readonly Y.Item[]) {
  const { _item } = element.parent as Y.XmlElement
  const step =
    _item && undoManagerOf(yDoc).undoStack.find(({ deletions }) => Y.isDeleted(deletions, _item.id))
  const isInside = (item: Y.Item | null): boolean =>
    item !== null && (item === element._item || isInside((item.parent as Y.XmlElement)._item))
  if (step && !restoresCopy(step, element))
    step.deletions = Y.mergeDeleteSets([step.deletions, deleteSetOf(items.filter(isInside))])
}

/** Whether what somebody merged into another cell comes back in its own. */
function restoresCopy({ deletions }: UndoStep, element: Y.XmlElement): boolean {
  const table = element.parent?.parent?.parent
  if (!(table instanceof Y.XmlElement) || table.nodeName !== 'table') return false
  const blocks = elementsIn(table).flatMap(elementsIn).flatMap(elementsIn)
  return blocks.some(
    block =>
      block !== element &&
      idOf(block._item) === idOf(element._item) &&
      Y.isDeleted(deletions, block._item!.id),
  )
}

/** Behind the block that it stood behind, or first in what is left around it. */
function placeOf(doc: Node, block: Y.Item): number | null {
  for (let item: Y.Item | null = block; item; item = (item.parent as Y.XmlElement)._item) {
    const parent = item.parent as Y.XmlElement
    const role = doc.type.schema.nodes[parent.nodeName]?.spec.tableRole
    // The column of a cell that went with its row alone is added to the row's copy elsewhere: `repeatCellChanges`.
    const isInTable = role === 'table' || role === 'row'
    if (isInTable && item !== block) return null
    if (role === 'row' && !(parent.parent as Y.XmlElement)._item?.deleted) return null
    for (let before = item.left; before; before = before.left) {
      const sibling = findBlock(doc, lastIdIn(before) ?? '')
      if (sibling) return sibling.position + sibling.node.nodeSize
    }
    const around = findBlock(doc, idOf(parent._item) ?? '')
    if (around) return around.position + 1
    if (isInTable) return null
  }
  return 0
}

/** Items of lists have no id: what stands last in them tells the place. */
function lastIdIn(item: Y.Item): string | undefined {
  const element = elementOf(item)
  const last = element?.length ? element.get(element.length - 1)._item : null
  return idOf(item) ?? (last ? lastIdIn(last) : undefined)
}
