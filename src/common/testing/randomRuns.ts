import { inject } from 'vitest'

declare module 'vitest' {
  interface ProvidedContext {
    random: { seed: number; runs?: number }
  }
}

/**
 * How often a random test runs, and from which seed. It takes the same way each time, so that whatever fails was broken by
 * the change at hand. `RUNS=3000 SEED=2 npx vitest run FILE` looks for rare faults; a failure names its seed.
 * Then it isn't made smaller, which takes longer than finding it.
 */
export function randomRuns(usually: number): { seed: number; numRuns: number; endOnFailure: boolean } {
  const { seed, runs } = inject('random')
  return { seed, numRuns: runs ?? usually, endOnFailure: runs !== undefined }
}
