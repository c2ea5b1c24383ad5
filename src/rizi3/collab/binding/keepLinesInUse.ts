import type { Node } from '@tiptap/pm/model'
import type { ProsemirrorBinding } from '@tiptap/y-tiptap'
import * as Y from 'yjs'
import { awarenessStatesOf } from '../../editing/yjs/sharedDocument.ts'

/** How many other rows are rather written anew than one with somebody's caret in it. */
const CARET_WEIGHT = 20

/**
 * Prepares the Y.Doc for rows or cells of a table that changed places. Yjs can't move: some stay, and the others are deleted
 * and written anew, without what colleagues type there at this moment. Those with a colleague's caret stay. Left to itself,
 * y-tiptap writes two neighbours over each other, and the colleague's text ends up in the wrong one.
 */
export function keepLinesInUse(binding: ProsemirrorBinding, changed: Y.XmlFragment, shown: Node) {
  visit(changed, shown, shown)

  function visit(shared: Y.XmlFragment, node: Node, parent: Node) {
    const children = shared.toArray() as Y.XmlElement[]
    if (node.inlineContent || children.length !== node.childCount) return
    const { tableRole } = node.type.spec
    if (tableRole && dropMoved(shared, children, node, parent)) return
    if (tableRole === 'row') return
    for (const [index, child] of children.entries()) {
      const shown = node.child(index)
      const isSame = binding.mapping.get(child) === shown || child.nodeName !== shown.type.name
      if (!isSame) visit(child, shown, node)
    }
  }

  /** Deletes the children that y-tiptap is to write anew. Returns whether any changed places. */
  function dropMoved(shared: Y.XmlFragment, children: Y.XmlElement[], node: Node, parent: Node): boolean {
    const placeOf = new Map(node.children.map((child, at) => [child.attrs.id, at]))
    const places = children.map(child => placeOf.get(child.getAttribute('id')) ?? -1)
    if (placeOf.size !== children.length || places.every((place, at) => place === at)) return false
    // Sorting a column moves its cells into other rows.
    const isInOtherRow = (child: Y.XmlElement) =>
      parent.children.some(row => row.children.some(({ attrs }) => attrs.id === child.getAttribute('id')))
    if (!children.every((child, at) => places[at] >= 0 || isInOtherRow(child))) return false
    const inUse = typesWithCarets(binding.doc)
    const weights = children.map((child, at) => {
      if (!hasSameTypes(child, node.maybeChild(places[at]))) return 0
      return inUse.has(child) ? CARET_WEIGHT : 1
    })
    const kept = heaviestInOrder(places, weights)
    for (const [at, child] of [...children.entries()].reverse()) {
      if (kept.has(at)) continue
      binding.mapping.delete(child)
      shared.delete(at, 1)
    }
    return true
  }
}

/**
 * Whether a cell, or each cell of a row, stays a cell or a header cell: otherwise it is another element, and y-tiptap would
 * write a neighbouring row over this one.
 */
function hasSameTypes(shared: Y.XmlElement, node: Node | null): boolean {
  if (shared.nodeName !== node?.type.name) return false
  if (node.type.spec.tableRole !== 'row') return true
  const cells = shared.toArray() as Y.XmlElement[]
  return cells.every((cell, at) => cell.nodeName === (node.maybeChild(at)?.type.name ?? cell.nodeName))
}

/** The elements in which others have their carets. */
function typesWithCarets(yDoc: Y.Doc): ReadonlySet<unknown> {
  const types = new Set<unknown>()
  for (const [client, state] of awarenessStatesOf(yDoc)) {
    if (client === yDoc.clientID || !state?.cursor?.head) continue
    const head = Y.createRelativePositionFromJSON(state.cursor.head)
    const found = Y.createAbsolutePositionFromRelativePosition(head, yDoc)
    for (let type = found?.type ?? null; type; type = type.parent) types.add(type)
  }
  return types
}

/** The indices of the increasing subsequence of `places` with the greatest weight. */
function heaviestInOrder(places: readonly number[], weights: readonly number[]): ReadonlySet<number> {
  const best: { weight: number; indices: number[] }[] = []
  let heaviest = { weight: 0, indices: [] as number[] }
  for (const [at, place] of places.entries()) {
    let before = { weight: 0, indices: [] as number[] }
    for (let other = 0; other < at; other++)
      if (places[other] < place && best[other].weight > before.weight) before = best[other]
    const weight = before.weight + weights[at]
    best.push({ weight, indices: weights[at] ? [...before.indices, at] : before.indices })
    if (weight > heaviest.weight) heaviest = best[at]
  }
  return new Set(heaviest.indices)
}
