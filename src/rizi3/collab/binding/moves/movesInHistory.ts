import * as Y from 'yjs'
import { type Copies, copiesMadeBy, endOfWay } from './copies.ts'
import { Forwarding } from './forwarding.ts'
import { leftBehind } from './leftBehind.ts'
import { linesAt } from './lines.ts'
import { type Ids, idOf, isIn, keyOf, type List, listsIn, whereRestored } from './sharedUnits.ts'

export type Step = Y.UndoManager['undoStack'][number]

const MOVES = Symbol('moves')
const STATE_BEFORE = Symbol('state before')
const movesOf = (step: Step): Copies => step.meta.get(MOVES) ?? new Map()

/** Keeps with a step of the history what a change that belongs to it moved. */
export function rememberMoves(step: Step, change: Y.Transaction) {
  step.meta.set(MOVES, new Map([...movesOf(step), ...copiesMadeBy(change)]))
  if (!step.meta.has(STATE_BEFORE)) step.meta.set(STATE_BEFORE, change.beforeState)
}

/**
 * Taking back a move deletes the copy and restores the original. When somebody has moved or deleted the copy since, the
 * original must stay away, or it would be there twice. What the step itself deleted after moving it comes back.
 */
export function leaveWhatMovedOn(step: Step, document: Y.Doc) {
  const moves = movesOf(step)
  // The change that the step came from goes on using the same set.
  step.deletions = Y.mergeDeleteSets([step.deletions])
  const { deletions } = step
  for (const source of moves.keys()) {
    const copy = endOfWay(source, moves)
    if (!isThere(document, copy) && !isIn(deletions, idOf(copy))) cutOut(deletions, idOf(source))
  }
}

/** After a step was taken back: what others have written into something that it had moved goes back with that. */
export function bringAlong(step: Step, change: Y.Transaction) {
  const document = change.doc
  const moves = movesOf(step)
  const movedBack: Copies = new Map()
  const lists = new Set<List>()
  for (const source of moves.keys()) {
    const copy = endOfWay(source, moves)
    const item: Y.AbstractStruct = Y.getItem(document.store, idOf(copy))
    if (!(item instanceof Y.Item) || !isThere(document, source)) continue
    movedBack.set(copy, keyOf(whereRestored(document, idOf(source))))
    for (const list of [item.parent as List, ...listsIn(item)]) lists.add(list)
  }
  const stateBefore: Map<number, number> = step.meta.get(STATE_BEFORE)
  // Of this person's own, only what other steps brought back is newer.
  const isNew = ({ client, clock }: Y.ID) =>
    client !== document.clientID && clock >= (stateBefore.get(client) ?? 0)
  const left = linesAt(lists).flatMap(line => leftBehind(line, id => movedBack.has(keyOf(id)), isNew))
  const forwarding = new Forwarding(change, new Set(left.map(({ key }) => key)), key => movedBack.get(key))
  for (const stray of left) forwarding.forward(stray)
  for (const { key } of left) forwarding.remove(key, block => isIn(step.insertions, block))
}

function isThere(document: Y.Doc, key: string): boolean {
  return !Y.getItem(document.store, whereRestored(document, idOf(key))).deleted
}

function cutOut(deletions: Ids, { client, clock }: Y.ID) {
  const ranges = deletions.clients.get(client) ?? []
  const at = ranges.findIndex(range => range.clock <= clock && clock < range.clock + range.len)
  if (at < 0) return
  const { clock: start, len } = ranges[at]
  const rest = [
    { clock: start, len: clock - start },
    { clock: clock + 1, len: start + len - clock - 1 },
  ]
  ranges.splice(at, 1, ...rest.filter(range => range.len > 0))
  if (!ranges.length) deletions.clients.delete(client)
}
