import { randomRuns } from '../../common/testing/randomRuns.ts'

/** The seeds of a random test that usually runs this often. */
export function seeds(usually: number): number[] {
  const { seed, numRuns } = randomRuns(usually)
  return Array.from({ length: numRuns }, (_, run) => seed + run)
}

/** Random whole numbers below a limit. The same seed gives the same ones. */
export function randomFrom(seed: number): (below: number) => number {
  let state = seed
  return below => {
    state = (state + 0x6d2b79f5) | 0
    let mixed = Math.imul(state ^ (state >>> 15), 1 | state)
    mixed = (mixed + Math.imul(mixed ^ (mixed >>> 7), 61 | mixed)) ^ mixed
    return ((mixed ^ (mixed >>> 14)) >>> 0) % below
  }
}
