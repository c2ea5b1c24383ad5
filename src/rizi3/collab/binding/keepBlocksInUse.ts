import { Fragment, Node } from '@tiptap/pm/model'
import { type ProsemirrorBinding, updateYFragment } from '@tiptap/y-tiptap'
import * as Y from 'yjs'
import { getOrAdd } from '../../../common/getOrAdd.ts'
import { awarenessStatesOf } from '../../editing/yjs/sharedDocument.ts'

interface Row {
  children: readonly unknown[]
  node: Node
}

/** How many other blocks are rather written anew than one with somebody's caret in it. */
const CARET_WEIGHT = 20

/**
 * Writes blocks that changed places into the Y.Doc, rows and cells of tables included. Yjs can't move: some stay, and the
 * others are deleted and written anew, without what colleagues type there at this moment. Those with a colleague's caret stay.
 * Left to itself, y-tiptap writes two neighbours over each other, and the colleague's text ends up in the wrong one.
 */
export function keepBlocksInUse(binding: ProsemirrorBinding, changed: Y.XmlFragment, shown: Node) {
  let inUse: ReadonlySet<unknown> | undefined
  let selected: ReadonlySet<Node> | undefined
  /** The rows of each table, with their cells before any were moved. */
  const rowsBefore = new Map<Node, Row[]>()
  let idsBefore: ReadonlySet<unknown> | undefined
  let idsNow: typeof idsBefore
  visit(changed, shown, shown)

  /**
   * Returns whether something in the element changed places. Then all of the element is written: y-tiptap takes elements that
   * hold the same for unchanged, and goes on with the nodes that it knew inside.
   */
  function visit(shared: Y.XmlFragment, node: Node, parent: Node): boolean {
    const { tableRole } = node.type.spec
    let isWritten = false
    // Rows and cells of tables have their own order below.
    if (!node.inlineContent && tableRole !== 'table' && tableRole !== 'row') {
      const isSplit = keepHalfInUse(shared, node)
      isWritten = moveBetweenElements(shared, node) || isSplit
    }
    const children = shared.toArray() as Y.XmlElement[]
    if (node.inlineContent || children.length !== node.childCount) return false
    // Typing changes one child, and must not pay for this.
    const isSeveral = children.filter((child, at) => binding.mapping.get(child) !== node.child(at)).length > 1
    let isMoved = (tableRole || isSeveral) && moveChildren(shared, children, node, parent)
    if (!isMoved) {
      isMoved = isWritten
      for (const [index, child] of children.entries()) {
        const shown = node.child(index)
        const isSame = binding.mapping.get(child) === shown || child.nodeName !== shown.type.name
        if (!isSame && visit(child, shown, node)) isMoved = true
      }
    }
    if (isMoved && shared instanceof Y.XmlElement) write(shared, node)
    return isMoved
  }

  /**
   * Where a line was split, its Y.XmlText stays with the second half if others write there: the first one is written anew.
   * Returns whether it was.
   */
  function keepHalfInUse(shared: Y.XmlFragment, node: Node): boolean {
    const children = shared.toArray() as Y.XmlElement[]
    if (node.childCount <= children.length) return false
    const at = children.findIndex((child, index) => binding.mapping.get(child) !== node.maybeChild(index))
    if (at < 0) return false
    const line = children[at]
    const before = binding.mapping.get(line)
    const [first, second] = node.children.slice(at)
    if (!(before instanceof Node) || !second || second.type !== before.type || first.type !== before.type)
      return false
    const text = onlyTextIn(line)
    if (!text || before.textContent !== first.textContent + second.textContent) return false
    const { length } = first.textContent
    const carets = caretsOfOthers(binding.doc).filter(({ type }) => type === text)
    if (!carets.length || carets.some(({ index }) => length && index <= length)) return false
    write(childrenBetween(shared, at, at), node.copy(Fragment.from(first)))
    write(line, second)
    return true
  }

  /**
   * Deletes blocks that now stand in another element, as in a new column, and writes those that come from one. Returns
   * whether there were any.
   */
  function moveBetweenElements(shared: Y.XmlFragment, node: Node): boolean {
    let isMoved = false
    const ids = shared.toArray().map(child => (child as Y.XmlElement).getAttribute('id'))
    const shownIds = new Set(node.children.map(({ attrs }) => attrs.id))
    for (const [at, id] of [...ids.entries()].reverse()) {
      if (!id || shownIds.has(id) || !isStaying(id)) continue
      binding.mapping.delete(shared.get(at) as Y.XmlElement)
      shared.delete(at, 1)
      ids.splice(at, 1)
      isMoved = true
    }
    const present = new Set(ids)
    let before: string | undefined
    for (const child of node.children) {
      const { id } = child.attrs
      if (!present.has(id)) {
        if (!id || !isStaying(id)) continue
        const place = before ? ids.indexOf(before) + 1 : 0
        write(childrenBetween(shared, place, place), node.copy(Fragment.from(child)))
        ids.splice(place, 0, id)
        isMoved = true
      }
      before = id
    }
    return isMoved
  }

  /** Whether the changed part had a block before and still has it. */
  function isStaying(id: string): boolean {
    idsBefore ??= idsIn(changed.toArray().map(child => binding.mapping.get(child as Y.XmlElement)))
    idsNow ??= idsIn([shown])
    return idsBefore.has(id) && idsNow.has(id)
  }

  /** Writes children that changed places, moved cells included. Returns whether any did. */
  function moveChildren(shared: Y.XmlFragment, children: Y.XmlElement[], node: Node, parent: Node): boolean {
    const placeOf = new Map(node.children.map((child, at) => [child.attrs.id, at]))
    const places = children.map(child => placeOf.get(child.getAttribute('id')) ?? -1)
    if (placeOf.size !== children.length || places.every((place, at) => place === at)) return false
    // Sorting a column moves its cells into other rows.
    const isInOtherRow = (child: Y.XmlElement) =>
      node.type.spec.tableRole === 'row' &&
      parent.children.some(row => row.children.some(({ attrs }) => attrs.id === child.getAttribute('id')))
    if (!children.every((child, at) => places[at] >= 0 || isInOtherRow(child))) return false
    if (places.every((place, at) => place === at || place < 0)) {
      for (const [at, child] of children.entries()) {
        if (places[at] >= 0 || child.nodeName !== node.child(at).type.name) continue
        // The cell stays, so that a column that a colleague adds meanwhile stands on the same side of it in all rows.
        child.delete(0, child.length)
        write(child, node.child(at))
      }
      return true
    }
    inUse ??= typesWithCarets(binding.doc)
    selected ??= selectedNodes(binding)
    // Cells of one column stay in all rows or in none: a column that a colleague adds beside it must not be torn apart.
    const rows = node.type.spec.tableRole === 'row' ? rowsOf(shared, parent) : [{ children, node }]
    const weights = children.map((child, at) => {
      if (child.nodeName !== node.maybeChild(places[at])?.type.name) return 0
      if (rows.some(({ children }) => inUse!.has(children[at]))) return CARET_WEIGHT
      // Of two that changed places, the dragged one is written anew: somebody else may be dragging the other.
      return rows.some(({ node }) => selected!.has(node.maybeChild(places[at])!)) ? 0.5 : 1
    })
    const kept = heaviestInOrder(places, weights)
    for (const [at, child] of [...children.entries()].reverse()) {
      if (kept.has(at)) continue
      binding.mapping.delete(child)
      shared.delete(at, 1)
    }
    const keptChildren = new Map([...kept].map(at => [places[at], children[at]]))
    for (const [at, shown] of node.children.entries()) {
      const child = keptChildren.get(at)
      if (!child) write(childrenBetween(shared, at, at), node.copy(Fragment.from(shown)))
      else if (binding.mapping.get(child) !== shown) {
        visit(child, shown, node)
        write(child, shown)
      }
    }
    return true
  }

  function rowsOf(row: Y.XmlFragment, table: Node): Row[] {
    const rows = (row.parent as Y.XmlElement).toArray() as Y.XmlElement[]
    return getOrAdd(rowsBefore, table, () =>
      rows.slice(0, table.childCount).map((row, at) => ({ children: row.toArray(), node: table.child(at) })),
    )
  }

  function write(shared: Y.XmlFragment, node: Node) {
    updateYFragment(binding.doc, shared, node, binding)
    if (!(shared instanceof Y.XmlElement)) binding.mapping.delete(shared)
  }
}

function idsIn(nodes: readonly unknown[]): ReadonlySet<unknown> {
  const ids = new Set<unknown>()
  for (const node of nodes) {
    if (!(node instanceof Node)) continue
    ids.add(node.attrs.id)
    node.descendants(({ attrs, isTextblock }) => {
      ids.add(attrs.id)
      return !isTextblock
    })
  }
  return ids
}

/** The Y.XmlText of an element that holds nothing else. */
function onlyTextIn(element: Y.XmlElement): Y.XmlText | null {
  const child = element.length === 1 ? element.get(0) : null
  return child instanceof Y.XmlElement ? onlyTextIn(child) : child
}

function caretsOfOthers(yDoc: Y.Doc) {
  return [...awarenessStatesOf(yDoc)].flatMap(([client, state]) => {
    if (client === yDoc.clientID || !state?.cursor?.head) return []
    const head = Y.createRelativePositionFromJSON(state.cursor.head)
    return Y.createAbsolutePositionFromRelativePosition(head, yDoc) ?? []
  })
}

/** The elements in which others have their carets. */
function typesWithCarets(yDoc: Y.Doc): ReadonlySet<unknown> {
  const types = new Set<unknown>()
  for (const caret of caretsOfOthers(yDoc)) {
    for (let type: Y.AbstractType<unknown> | null = caret.type; type; type = type.parent) types.add(type)
  }
  return types
}

/** The nodes that this user has selected, or in which the caret stands. */
function selectedNodes({ prosemirrorView }: ProsemirrorBinding): ReadonlySet<Node> {
  const nodes = new Set<Node>()
  const { doc, selection } = prosemirrorView!.state
  doc.nodesBetween(selection.from, selection.to, node => void nodes.add(node))
  return nodes
}

interface Sequence {
  at: number
  place: number
  weight: number
  before?: Sequence
}

/** The indices of the increasing subsequence of `places` with the greatest weight. */
function heaviestInOrder(places: readonly number[], weights: readonly number[]): ReadonlySet<number> {
  /** The heaviest ones so far by their last place. Those that end further on are heavier. */
  const best: Sequence[] = []
  for (const [at, place] of places.entries()) {
    if (!weights[at]) continue
    let index = 0
    for (let end = best.length; index < end; ) {
      const middle = (index + end) >> 1
      if (best[middle].place < place) index = middle + 1
      else end = middle
    }
    const before = best[index - 1]
    const weight = (before?.weight ?? 0) + weights[at]
    let lighter = 0
    while (best[index + lighter]?.weight <= weight) lighter++
    best.splice(index, lighter, { at, place, weight, before })
  }
  const indices = new Set<number>()
  for (let last = best.at(-1); last; last = last.before) indices.add(last.at)
  return indices
}

/** Some of an element's children, with the methods by which y-tiptap reads and writes them. */
export function childrenBetween(parent: Y.XmlFragment, from: number, to: number): Y.XmlFragment {
  const isPart: boolean = !(parent instanceof Y.XmlFragment)
  /** The last deletion, in whose place the next insertion belongs. */
  let deleted: { index: number; before: Y.Item | null } | undefined
  const part: Partial<Y.XmlFragment> = {
    toArray: () => parent.slice(from, to),
    get: index => parent.get(from + index),
    slice: (start = 0, end = to - from) => parent.slice(from + start, from + end),
    insert(index, content) {
      // Yjs would insert it before deleted blocks that stood above, and undo would bring those back below it.
      const before = deleted?.index === index ? deleted.before : lastBefore(parent, from + index)
      if (isPart) parent.insert(from + index, content)
      else parent.insertAfter(before, content)
      deleted = undefined
      to += content.length
    },
    delete(index, length = 1) {
      deleted = { index, before: (parent.get(from + index) as Y.XmlElement)._item!.left }
      parent.delete(from + index, length)
      to -= length
    },
  }
  return part as Y.XmlFragment
}

/** What stands directly before a child: what was deleted there, too. */
function lastBefore(parent: Y.XmlFragment, index: number): Y.Item | null {
  let before = index ? (parent.get(index - 1) as Y.XmlElement)._item : null
  let next = before ? before.right : parent._start
  while (next?.deleted) {
    before = next
    next = next.right
  }
  return before
}
