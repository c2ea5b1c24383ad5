/** Neighbouring items of the older list (A) and those that stand in their place in the newer one (B), by index. */
export interface Run {
  fromA: number
  toA: number
  fromB: number
  toB: number
}

interface Comparison<Item> {
  isSame(one: Item, other: Item): boolean
  /** Equal items have the same one. */
  keyOf(item: Item): string
}

/**
 * In what two lists differ: what is left when equal ends and the items that occur once on each side have been matched
 * (patience diff).
 */
export function unmatchedRuns<Item>(
  older: readonly Item[],
  newer: readonly Item[],
  comparison: Comparison<Item>,
): Run[] {
  const everything = { fromA: 0, toA: older.length, fromB: 0, toB: newer.length }
  const whole = withoutEqualEnds(older, newer, everything, comparison)
  const runs: Run[] = []
  let { fromA, fromB } = whole
  for (const [a, b] of [...uniqueMatches(older, newer, whole, comparison), [whole.toA, whole.toB]]) {
    runs.push(withoutEqualEnds(older, newer, { fromA, toA: a, fromB, toB: b }, comparison))
    fromA = a + 1
    fromB = b + 1
  }
  return runs.filter(run => run.fromA < run.toA || run.fromB < run.toB)
}

function withoutEqualEnds<Item>(
  older: readonly Item[],
  newer: readonly Item[],
  { fromA, toA, fromB, toB }: Run,
  { isSame }: Comparison<Item>,
): Run {
  while (fromA < toA && fromB < toB && isSame(older[fromA], newer[fromB])) {
    fromA++
    fromB++
  }
  while (fromA < toA && fromB < toB && isSame(older[toA - 1], newer[toB - 1])) {
    toA--
    toB--
  }
  return { fromA, toA, fromB, toB }
}

export type Match = readonly [a: number, b: number]

/** Pairs of equal items that occur once on each side, as many as keep their order. */
function uniqueMatches<Item>(
  older: readonly Item[],
  newer: readonly Item[],
  run: Run,
  { isSame, keyOf }: Comparison<Item>,
): Match[] {
  const placesA = placesOfUnique(older.slice(run.fromA, run.toA).map(keyOf), run.fromA)
  const placesB = placesOfUnique(newer.slice(run.fromB, run.toB).map(keyOf), run.fromB)
  const matches: Match[] = []
  for (const [key, a] of placesA) {
    const b = placesB.get(key)
    if (a !== null && typeof b === 'number' && isSame(older[a], newer[b])) matches.push([a, b])
  }
  return longestRising(matches)
}

/** Where each key stands, or null when it stands in several places. */
function placesOfUnique(keys: readonly string[], start: number): Map<string, number | null> {
  const places = new Map<string, number | null>()
  for (const [at, key] of keys.entries()) places.set(key, places.has(key) ? null : start + at)
  return places
}

interface Chain {
  match: Match
  before: Chain | undefined
}

/** The longest increasing subsequence by `b`, of matches that are sorted by `a`. Moved items stay out of it. */
export function longestRising(matches: readonly Match[]): Match[] {
  /** Of all chains of a length, the one that ends lowest. */
  const chains: Chain[] = []
  for (const match of matches) {
    let [low, high] = [0, chains.length]
    while (low < high) {
      const middle = (low + high) >> 1
      if (chains[middle].match[1] < match[1]) low = middle + 1
      else high = middle
    }
    chains[low] = { match, before: chains[low - 1] }
  }
  const longest: Match[] = []
  for (let chain = chains.at(-1); chain; chain = chain.before) longest.push(chain.match)
  return longest.reverse()
}
