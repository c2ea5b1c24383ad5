import type { Node } from '@tiptap/pm/model'
import { StepMap } from '@tiptap/pm/transform'
import { type Match, unmatchedRuns } from '../../../common/unmatchedRuns.ts'

/**
 * The ranges in which two documents differ, as ProseMirror step maps that lead from the older to the newer one. The last
 * range comes first, so that none moves the positions of the next.
 */
export function stepMapsBetween(older: Node, newer: Node): StepMap[] {
  return [...differences(older, newer, 0)].reverse()
}

/** Compares the children of two nodes. `start` is where those of the older one begin. */
function* differences(older: Node, newer: Node, start: number): Generator<StepMap> {
  let pos = start
  let index = 0
  for (const { fromA, toA, fromB, toB } of unmatchedNodes(older.children, newer.children)) {
    pos += sizeOf(older.children.slice(index, fromA))
    index = toA
    const [before, after] = [older.children.slice(fromA, toA), newer.children.slice(fromB, toB)]
    yield* differencesInRun(before, after, pos)
    pos += sizeOf(before)
  }
}

const unmatchedNodes = (older: readonly Node[], newer: readonly Node[]) =>
  unmatchedRuns(older, newer, {
    isSame: (one, other) => one.eq(other),
    keyOf: node => node.textContent || JSON.stringify(node),
  })

/** Goes into the blocks that are similar, and takes those between them as replaced. */
function* differencesInRun(
  older: readonly Node[],
  newer: readonly Node[],
  start: number,
): Generator<StepMap> {
  let pos = start
  let [fromA, fromB] = [0, 0]
  for (const [a, b] of [...similarNodes(older, newer), [older.length, newer.length]]) {
    const replaced = older.slice(fromA, a)
    yield* differencesInReplaced(replaced, newer.slice(fromB, b), pos)
    pos += sizeOf(replaced)
    if (a < older.length) {
      yield* differencesInNode(older[a], newer[b], pos)
      pos += older[a].nodeSize
    }
    fromA = a + 1
    fromB = b + 1
  }
}

function* differencesInReplaced(
  older: readonly Node[],
  newer: readonly Node[],
  start: number,
): Generator<StepMap> {
  const isSameKind = older.length === newer.length && older.every((node, at) => node.type === newer[at].type)
  if (!isSameKind) return yield new StepMap([start, sizeOf(older), sizeOf(newer)])
  let pos = start
  for (const [at, node] of older.entries()) {
    yield* differencesInNode(node, newer[at], pos)
    pos += node.nodeSize
  }
}

function* differencesInNode(older: Node, newer: Node, pos: number): Generator<StepMap> {
  if (!older.isTextblock) yield* differences(older, newer, pos + 1)
  else if (!older.content.eq(newer.content))
    yield new StepMap([pos + 1, older.content.size, newer.content.size])
}

const sizeOf = (nodes: readonly Node[]) => nodes.reduce((size, node) => size + node.nodeSize, 0)

/** How far ahead a similar node is looked for. */
const NEAR = 20

/** Pairs of nodes of one type that share at least half of their text. */
function similarNodes(older: readonly Node[], newer: readonly Node[]): Match[] {
  // They are compared in any case.
  if (older.length === 1 && newer.length === 1) return []
  const textsB = newer.map(letterPairs)
  const matches: Match[] = []
  let next = 0
  for (const [a, node] of older.entries()) {
    const text = letterPairs(node)
    const isSimilar = (other: Node, at: number) =>
      at >= next && at < next + NEAR && other.type === node.type && shareHalf(text, textsB[at])
    const b = newer.findIndex(isSimilar)
    if (b < 0) continue
    matches.push([a, b])
    next = b + 1
  }
  return matches
}

/** Pairs of letters tell texts apart in every script, also in those that don't part words. */
function letterPairs({ textContent }: Node): ReadonlySet<string> {
  return new Set(Array.from(textContent, (_, at) => textContent.slice(at, at + 2)))
}

function shareHalf(one: ReadonlySet<string>, other: ReadonlySet<string>): boolean {
  let shared = 0
  for (const pair of one) if (other.has(pair)) shared++
  return shared * 4 >= one.size + other.size
}
